import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

/** A line as an office with a distant server has it. */
const ROUND_TRIP_MS = 100;
const BYTES_A_MS = 10_000_000 / 8 / 1000;
/** Connections take turns in pieces of this size, as they do packet by packet on a real line. */
const PIECE = 8 * 1024;
/** A client that has sent nothing for so long waits for its answers. */
const QUIET_MS = 400;

/** Some bytes, or null for the end of the connection. */
type Piece = Buffer | null;

/**
 * Passes TCP connections on to a server, over a line of 100 ms round trip and 10 Mbit/s each way. Unlike the browser's
 * own throttling it also slows workers and the push connection. A new connection costs one round trip more.
 */
export class Relay {
  /** What has reached the client, headers included. */
  bytesReceived = 0;

  private readonly up = new Direction();
  private readonly down = new Direction();
  private readonly sockets = new Set<Socket>();
  private readonly listener: Server = createServer((client) => this.join(client));
  /** While round trips are counted: the answers that are kept back, and what was asked for. */
  private round?: { answers: (() => void)[]; requests: string[] };
  private lastTraffic = 0;

  private constructor(private readonly serverPort: number) {}

  static async to(serverUrl: string): Promise<Relay> {
    const relay = new Relay(Number(new URL(serverUrl).port));
    await new Promise<void>((resolve) => relay.listener.listen(0, '127.0.0.1', resolve));
    return relay;
  }

  /** For Chromium's --host-resolver-rules: the page keeps its address, and so its stored session. */
  get resolverRule(): string {
    return `MAP localhost:${this.serverPort} 127.0.0.1:${(this.listener.address() as AddressInfo).port}`;
  }

  /**
   * Yields the requests of each round trip that `work` waits for. All answers are kept back until the client has nothing
   * more to ask, then handed over together, so the count does not depend on how fast the machine is. `isIdle` resolves
   * when the client has done what it can for now.
   */
  async countRoundTrips(work: () => Promise<unknown>, isIdle: () => Promise<unknown>): Promise<string[][]> {
    const rounds: string[][] = [];
    let isDone = false;
    this.round = { answers: [], requests: [] };
    const working = work().finally(() => (isDone = true));
    working.catch(() => undefined); // thrown below
    while (!isDone) {
      const since = performance.now();
      await wait(QUIET_MS / 2);
      await isIdle();
      await wait(QUIET_MS / 2);
      const { answers, requests }: NonNullable<Relay['round']> = this.round;
      if (isDone || this.lastTraffic > since || !answers.length) continue;
      rounds.push(requests);
      this.round = { answers: [], requests: [] };
      for (const handOver of answers) handOver();
    }
    for (const handOver of this.round.answers) handOver();
    this.round = undefined;
    await working;
    return rounds;
  }

  close(): void {
    this.listener.close();
    for (const socket of this.sockets) socket.destroy();
  }

  private join(client: Socket): void {
    const server = connect(this.serverPort, '127.0.0.1');
    const [up, down] = [this.up.lane(ROUND_TRIP_MS), this.down.lane(0)];
    this.forward(client, (piece) => {
      if (!this.round) return up(piece, (part) => write(server, part));
      const request = /^(?:GET|POST) [^\s?]+/.exec(piece?.toString('latin1', 0, 200) ?? '');
      if (request) this.round.requests.push(request[0]);
      write(server, piece);
    });
    const receive = (piece: Piece) => {
      this.bytesReceived += piece?.length ?? 0;
      write(client, piece);
    };
    this.forward(server, (piece) =>
      this.round ? this.round.answers.push(() => receive(piece)) : down(piece, receive),
    );
  }

  private forward(from: Socket, send: (piece: Piece) => void): void {
    this.sockets.add(from.setNoDelay());
    from.on('data', (data) => {
      this.lastTraffic = performance.now();
      send(data);
    });
    from.on('error', () => undefined); // "close" follows
    from.on('close', () => {
      this.sockets.delete(from);
      send(null);
    });
  }
}

function write(to: Socket, piece: Piece): void {
  if (!to.writable) return;
  if (piece) to.write(piece);
  else to.end();
}

type Delivery = (piece: Piece) => void;
type Lane = { piece: Piece; deliver: Delivery }[];

/** One direction of the line, whose bandwidth all connections share. */
class Direction {
  /** Connections with something to send, the next in turn first. */
  private readonly waiting: Lane[] = [];
  private isSending = false;

  /** Yields what sends on one connection, in order, beginning after `setUpMs`. */
  lane(setUpMs: number): (data: Piece, deliver: Delivery) => void {
    const lane: Lane = [];
    const ready = wait(setUpMs);
    return (data, deliver) =>
      void ready.then(() => {
        if (!lane.length) this.waiting.push(lane);
        if (!data) lane.push({ piece: null, deliver });
        for (let at = 0; data && at < data.length; at += PIECE)
          lane.push({ piece: data.subarray(at, at + PIECE), deliver });
        if (!this.isSending) void this.send();
      });
  }

  private async send(): Promise<void> {
    this.isSending = true;
    let freeAt = performance.now();
    for (let lane; (lane = this.waiting.shift());) {
      const { piece, deliver } = lane.shift()!;
      if (lane.length) this.waiting.push(lane);
      freeAt += (piece?.length ?? 0) / BYTES_A_MS;
      if (freeAt - performance.now() >= 1) await wait(freeAt - performance.now());
      setTimeout(deliver, ROUND_TRIP_MS / 2, piece);
    }
    this.isSending = false;
  }
}
