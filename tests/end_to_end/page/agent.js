// A page's side of the agent's WebSocket: one request at a time.
export class Agent {
  static async connect(port) {
    const socket = new WebSocket(`wss://localhost:${port}/v1/ws`);
    socket.binaryType = "arraybuffer";
    const agent = new Agent();
    agent.socket = socket;
    agent.frames = [];
    socket.onmessage = ({ data }) => agent.#arrive({ data });
    socket.onclose = () => agent.#arrive({ closed: true });
    agent.greeting = await agent.#reply();
    return agent;
  }

  get isConnected() {
    return this.socket.readyState === WebSocket.OPEN;
  }

  async request(message) {
    const requestId = crypto.randomUUID();
    this.socket.send(JSON.stringify({ ...message, requestId }));
    return this.#reply();
  }

  async signPdf(fileName, bytes, description) {
    await this.request({ type: "sign_pdf", fileName, byteLength: bytes.length, description });
    this.socket.send(bytes);
    const result = await this.#reply();
    const signed = new Uint8Array((await this.#frame()).data);
    return { ...result, signed };
  }

  async #reply() {
    const { data, closed } = await this.#frame();
    if (closed) throw new Error("the agent closed the connection");
    const reply = JSON.parse(data);
    if (!reply.ok) throw new Error(`${reply.error.code}: ${reply.error.message}`);
    return reply.data;
  }

  #arrive(frame) {
    this.frames.push(frame);
    this.wake?.();
  }

  async #frame() {
    while (this.frames.length === 0) await new Promise((wake) => (this.wake = wake));
    return this.frames[0].closed ? this.frames[0] : this.frames.shift();
  }
}
