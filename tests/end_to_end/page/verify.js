// Checks signatures with nothing but the browser's own cryptography.

// One DER value: its tag, its content, the bytes it takes whole, and what follows it.
function readDer(bytes) {
  let length = bytes[1];
  let start = 2;
  if (length >= 0x80) {
    start += length & 0x7f;
    length = bytes.subarray(2, start).reduce((sum, byte) => sum * 256 + byte, 0);
  }
  const end = start + length;
  return { tag: bytes[0], content: bytes.subarray(start, end), whole: bytes.subarray(0, end), rest: bytes.subarray(end) };
}

function children(value) {
  const list = [];
  for (let rest = value.content; rest.length > 0; rest = list.at(-1).rest) list.push(readDer(rest));
  return list;
}

const hex = (bytes) => [...new Uint8Array(bytes)].map((byte) => byte.toString(16).padStart(2, "0")).join("").toUpperCase();
const sha256 = async (bytes) => new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
const same = (left, right) => left.length === right.length && left.every((byte, i) => byte === right[i]);

function publicKey(certificate) {
  const fields = children(children(certificate)[0]);
  const version = fields[0].tag === 0xa0 ? 1 : 0;
  const algorithm = { name: "RSASSA-PKCS1-v1_5", hash: "SHA-256" };
  return crypto.subtle.importKey("spki", fields[version + 5].whole, algorithm, false, ["verify"]);
}

export async function verifies(certificate, signature, message) {
  return crypto.subtle.verify("RSASSA-PKCS1-v1_5", await publicKey(certificate), signature, message);
}

const MESSAGE_DIGEST = "06092A864886F70D010904";

// The last signature of a document: what it covers, who made it, and whether it holds.
export async function checkPdf(pdf, fingerprint) {
  const text = new TextDecoder("latin1").decode(pdf);
  const [, ...numbers] = [...text.matchAll(/\/ByteRange\s*\[\s*(\d+)\s+(\d+)\s+(\d+)\s+(\d+)\s*\]/g)].at(-1);
  const [start, firstLength, second, secondLength] = numbers.map(Number);
  if (start !== 0 || second + secondLength !== pdf.length) throw new Error("the signature does not cover the whole document");
  const covered = new Uint8Array([...pdf.subarray(0, firstLength), ...pdf.subarray(second)]);

  const digits = text.slice(firstLength + 1, second - 1);
  const cms = readDer(Uint8Array.from(digits.match(/../g), (pair) => parseInt(pair, 16)));
  const signedData = children(children(children(cms)[1])[0]);
  const certificate = children(signedData.find((field) => field.tag === 0xa0))[0];
  if (hex(await sha256(certificate.whole)) !== fingerprint) throw new Error("another certificate signed than the agent says");

  const signer = children(children(signedData.at(-1))[0]);
  const attributes = signer.find((field) => field.tag === 0xa0);
  const digest = children(attributes).find((attribute) => hex(children(attribute)[0].whole) === MESSAGE_DIGEST);
  const announced = children(children(digest)[1])[0].content;
  if (!same(announced, await sha256(covered))) throw new Error("the document was changed after it was signed");

  const signedAttributes = attributes.whole.slice();
  signedAttributes[0] = 0x31; // signed as a SET, stored under a context tag
  const signature = signer.filter((field) => field.tag === 0x04).at(-1).content;
  if (!(await verifies(certificate, signature, signedAttributes))) throw new Error("the signature is wrong");
  return certificate;
}
