// A minimal HTTP load client: the same request again and again over kept-alive connections. It must
// never be the bottleneck.
import { once } from "node:events";
import { connect } from "node:net";

/**
 * A GET without extra headers unless told otherwise. The request never carries a body.
 */
export type Target = {
  port: number;
  method?: string;
  path: string;
  headers?: Record<string, string>;
};

type Connection = Awaited<ReturnType<typeof openConnection>>;

async function openConnection({ port, method = "GET", path, headers = {} }: Target) {
  const socket = connect({ port, host: "127.0.0.1", noDelay: true });
  await once(socket, "connect");
  const lines = Object.entries({ host: `127.0.0.1:${port}`, ...headers }).map(
    ([name, value]) => `${name}: ${value}`,
  );
  // Built once and reused. The two empty strings end the header block with its blank line.
  const request = [`${method} ${path} HTTP/1.1`, ...lines, "", ""].join("\r\n");

  let isWhole = createEndFinder();
  // There is one slot for the pending answer, so a connection must not be asked again until the
  // last answer has arrived.
  let waiting: PromiseWithResolvers<void> | undefined;
  socket.on("data", (piece) => {
    try {
      // Latin-1 gives one character per byte, so string lengths can be compared with the content
      // length.
      if (!isWhole(piece.toString("latin1"))) return;
      isWhole = createEndFinder();
      waiting?.resolve();
    } catch (error) {
      waiting?.reject(error);
    }
  });
  socket.on("error", (error) => waiting?.reject(error));
  socket.on("close", () => waiting?.reject(new Error(`${path}: the connection was closed`)));

  return {
    /** Waits for the whole response. Throws for any status but 200. */
    ask(): Promise<void> {
      waiting = Promise.withResolvers();
      // The "close" event has already fired by then, so nothing else would reject this new
      // promise.
      if (socket.destroyed) waiting.reject(new Error(`${path}: the connection is closed`));
      socket.write(request);
      return waiting.promise;
    },
    close: () => void socket.destroy(),
  };
}

/**
 * Takes a response chunk by chunk. Returns true once it is complete, by its length or its last
 * chunk.
 */
function createEndFinder() {
  let head = "";
  let length: number | undefined;
  let isInBody = false;
  let received = 0;
  let end = "";
  return (piece: string): boolean => {
    let body = piece;
    if (!isInBody) {
      head += piece;
      const at = head.indexOf("\r\n\r\n");
      if (at < 0) return false;
      body = head.slice(at + 4);
      head = head.slice(0, at);
      if (!head.startsWith("HTTP/1.1 200 ")) throw new Error(`${head}\n\n${body}`);
      const named = /^content-length: (\d+)/im.exec(head)?.[1];
      length = named === undefined ? undefined : Number(named);
      isInBody = true;
    }
    received += body.length;
    // Keeps the last five characters across pieces, since the closing chunk may be split: "0\r\n"
    // followed by "\r\n" still matches. This decides only when no content length was given.
    end = (end + body.slice(-5)).slice(-5);
    return length === undefined ? end === "0\r\n\r\n" : received >= length;
  };
}

export async function openLoad(target: Target, count: number) {
  const connections = await Promise.all(
    Array.from({ length: count }, () => openConnection(target)),
  );

  /**
   * Every connection sends requests while `isMore` says so. Returns the requests served per second.
   */
  async function ask(isMore: () => boolean): Promise<number> {
    const began = performance.now();
    let answered = 0;
    const work = async (connection: Connection) => {
      while (isMore()) {
        await connection.ask();
        answered++;
      }
    };
    await Promise.all(connections.map(work));
    // Served requests over elapsed milliseconds, times 1000: one answer in 5 ms gives 200.
    return (answered / (performance.now() - began)) * 1000;
  }

  return {
    askFor(ms: number): Promise<number> {
      // The deadline is checked only before sending. Requests under way when it passes are still
      // finished and counted, and their time is included.
      const end = performance.now() + ms;
      return ask(() => performance.now() < end);
    },
    askTimes(requests: number): Promise<number> {
      // The count is shared by the connections, so three requests over two connections are three
      // in total, not six.
      let left = requests;
      return ask(() => left-- > 0);
    },
    close(): void {
      for (const connection of connections) connection.close();
    },
  };
}
