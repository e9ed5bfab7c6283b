import { Agent } from "./agent.js";
import { checkPdf, verifies } from "./verify.js";

const port = new URLSearchParams(location.search).get("port") ?? 27015;
const element = (id) => document.getElementById(id);
let agent;
const certificates = new Map(); // by fingerprint: the agent's answers name one, a signed PDF contains it

function log(kind, text) {
  const line = document.createElement("li");
  line.className = kind;
  line.textContent = text;
  element("log").prepend(line);
}

// The agent may have been started, or started anew, since the last time.
async function connect() {
  if (agent?.isConnected) return;
  try {
    agent = await Agent.connect(port);
  } catch {
    throw new Error(
      `the agent does not answer on port ${port}: is it running? The browser may need a restart or its certificate first, as the README tells`,
    );
  }
}

// Runs one request and shows how it went; the buttons rest meanwhile.
function onDemand(id, event, action) {
  element(id).addEventListener(event, async () => {
    const controls = document.querySelectorAll("button, input");
    controls.forEach((control) => (control.disabled = true));
    element("state").textContent = "look at the agent's window";
    try {
      await connect();
      await action();
    } catch (error) {
      log("bad", error.message);
    }
    controls.forEach((control) => (control.disabled = false));
    element(id).focus(); // a disabled control loses it
    element("file").value = ""; // else the same file, chosen again, would be no change
    element("state").textContent = "ready";
  });
}

async function signPdf(name, bytes) {
  const result = await agent.signPdf(name, bytes, "Sent by the signing test page");
  const fingerprint = result.certificate.sha256Fingerprint;
  certificates.set(fingerprint, await checkPdf(result.signed, fingerprint));
  log("good", `${result.fileName}: signed by ${result.companyName} on page ${result.pageNumber}, and verified`);
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob([result.signed], { type: "application/pdf" }));
  link.download = result.fileName;
  link.textContent = " Download";
  element("log").firstChild.append(link);
}

onDemand("tokens", "click", async () => {
  const { tokens } = await agent.request({ type: "list_tokens" });
  if (tokens.length === 0) log("bad", "no token is plugged in");
  for (const token of tokens) log("good", `${token.displayName}, serial ${token.certificateSerial}, until ${token.certificateNotAfter}`);
});

onDemand("pdf", "click", async () => signPdf("sample.pdf", new Uint8Array(await (await fetch("sample.pdf")).arrayBuffer())));
onDemand("file", "change", async () => {
  const [file] = element("file").files;
  if (file) await signPdf(file.name, new Uint8Array(await file.arrayBuffer()));
});

onDemand("digest", "click", async () => {
  const message = new TextEncoder().encode("What a portal wants signed");
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", message));
  const result = await agent.request({
    type: "sign_digest",
    digestBase64: btoa(String.fromCharCode(...digest)),
    description: "Sent by the signing test page",
  });
  const signature = Uint8Array.from(atob(result.signatureBase64), (byte) => byte.charCodeAt(0));
  const certificate = certificates.get(result.certificate.sha256Fingerprint);
  if (!certificate) return log("good", `digest signed by ${result.certificate.subject}; sign a PDF with it first to have it verified`);
  if (!(await verifies(certificate, signature, message))) throw new Error("the digest's signature is wrong");
  log("good", `digest signed by ${result.certificate.subject}, and verified`);
});

await connect().catch((error) => log("bad", error.message));
element("state").textContent = "ready";
