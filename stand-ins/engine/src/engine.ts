/**
 * Puts the engine together. Before the first request it only ends the turns that an earlier engine
 * left open.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { WebSocketServer } from "ws";
import { createSnapshots } from "./changes/snapshots.ts";
import { createUndo } from "./changes/undo.ts";
import { createEvents } from "./events.ts";
import type { Faults } from "./faults.ts";
import { Failure } from "./http/failure.ts";
import { createOwnClient } from "./http/own-client.ts";
import { type Credentials, segmentsOf } from "./http/request.ts";
import { createHttpServer } from "./http/server.ts";
import { createInstances } from "./instances.ts";
import { createMcpCredentials } from "./mcp/credentials.ts";
import { createMcpSignIns } from "./mcp/sign-in.ts";
import { createAsks } from "./permissions/asks.ts";
import { createQuestions } from "./permissions/questions.ts";
import { createPtySessions } from "./pty/sessions.ts";
import { allRoutes } from "./routes/all.ts";
import { createQuestionTool } from "./session-tools/question.ts";
import { createSkillTool } from "./session-tools/skill.ts";
import { createTaskTool } from "./session-tools/task.ts";
import { createTodoTool } from "./session-tools/todos.ts";
import { type Environment, placesOf } from "./setup/places.ts";
import { createDatabase } from "./store/database.ts";
import { createMessageStore } from "./store/messages.ts";
import { createSessionStore } from "./store/sessions.ts";
import { createPartKeeper } from "./turns/answer-parts.ts";
import { createCommands } from "./turns/commands.ts";
import { createCompaction } from "./turns/compaction.ts";
import { createModelCalls } from "./turns/model-call.ts";
import { createPrompts, type Prompts } from "./turns/prompts.ts";
import { createRuns } from "./turns/runs.ts";
import { createTitles } from "./turns/title.ts";
import { createToolCalls } from "./turns/tool-calls.ts";
import { createTurn } from "./turns/turn.ts";

type Options = {
  environment: Environment;
  /** The folder of requests that name none. */
  workingFolder: string;
  credentials: Credentials;
  cors?: string[];
  faults?: Faults;
  /** The wait before a failed model call is made again for the first time. */
  retryDelayMs?: number;
};
/**
 * Derived from what `createParts` returns, so a part reaches the routes only once it is added to
 * that object.
 */
export type Engine = ReturnType<typeof createParts>;

/** All that the routes work with. */
function createParts(options: Options, serverUrl: () => string) {
  const { environment, credentials, faults = {}, retryDelayMs } = options;
  const places = placesOf(environment);
  const databaseFile = join(places.data, "opencode.db");
  const database = createDatabase(databaseFile);
  const sessions = createSessionStore(database);
  const messages = createMessageStore(database);
  // Without a file at this point there are no stored turns to end. It happens before runs are
  // created, so no turn of this engine can be taken for a cut-off one.
  if (existsSync(databaseFile)) messages.endCutOffTurns();

  const events = createEvents();
  const asks = createAsks(events);
  const questions = createQuestions(events);
  const runs = createRuns({ events, messages });
  const snapshots = createSnapshots({ folder: join(places.data, "snapshot"), environment });
  const undo = createUndo({ database, sessions, messages, snapshots });
  const mcpCredentials = createMcpCredentials(join(places.data, "mcp-auth.json"));
  const instances = createInstances({
    mcpCredentials,
    places,
    environment,
    events,
    serverUrl,
    // The address is known only after `listen`, so it is read each time a client is made and not
    // while the parts are put together.
    clientFor: (directory) => createOwnClient(serverUrl(), credentials, directory),
    // The two needs form a circle: the task tool needs `prompts`, and `prompts` is built from
    // `instances`. Handing over a function breaks it, because the constant is first read after it
    // has been assigned.
    createSessionTools: (setup, rules) => [
      createTaskTool(setup, { sessions, messages, runs, prompts: () => prompts }),
      createQuestionTool(questions),
      createTodoTool({ sessions, events }),
      createSkillTool(setup, rules),
    ],
  });

  // Bound to a folder because events are published by folder. Compaction, turns and commands share
  // this one function, so they store and announce parts in the same way.
  const partsOf = (directory: string) => createPartKeeper({ messages, events, directory });
  const models = createModelCalls({ retryDelayMs });
  // Of the parts built here, only the titles get this signal. Running turns are ended separately,
  // through `runs.abortAll`.
  const ending = new AbortController();
  const titles = createTitles({ sessions, events, models, ending: ending.signal });
  const compaction = createCompaction({ messages, models, partsOf });
  const runCall = createToolCalls({ asks, undo, environment });
  const turn = { sessions, messages, events, models, titles, compaction, partsOf, runCall };
  const answerMember = createTurn(turn);
  const taking = { sessions, messages, events, instances, runs, undo, answerMember };
  // The task tool prompts other sessions, so it looks this up when it runs.
  const prompts: Prompts = createPrompts(taking);
  const commands = createCommands({ messages, instances, prompts, runs, partsOf });
  const terminals = createPtySessions({ environment, directory: options.workingFolder });

  return {
    places,
    faults,
    database,
    sessions,
    messages,
    events,
    asks,
    questions,
    runs,
    undo,
    instances,
    mcpCredentials,
    mcpSignIns: createMcpSignIns(mcpCredentials),
    compaction,
    prompts,
    commands,
    terminals,
    ending,
  };
}

export function createEngine(options: Options) {
  // Filled in by `listen`. The parts get a function that reads this variable, since a copy made
  // now would never see the real address.
  let url = "";
  const engine = createParts(options, () => url);
  const { runs, instances, terminals, database, ending } = engine;
  const sockets = new WebSocketServer({ noServer: true });
  // The defaults stand before `...options`, so a given `cors` or `faults` replaces them. A key
  // that is present but undefined would replace them too, so leave out what isn't set.
  const server = createHttpServer({
    routes: allRoutes(engine),
    cors: [],
    faults: {},
    ...options,
    async upgrade(request, socket, head, address) {
      // "/pty/abc/connect" gives "pty", "abc" and "connect", so the terminal's id is the middle
      // segment.
      const [first, id = "", last] = segmentsOf(address.pathname);
      const isTerminal = first === "pty" && last === "connect" && terminals.get(id);
      // Throwing is how an upgrade is refused: the server's upgrade listener turns the failure
      // into a bare 404 response and ends the socket.
      if (!isTerminal) throw new Failure(404, "NotFoundError", "There is no such terminal.");
      // A missing cursor and one that isn't a number both become 0, while "12" becomes 12.
      const cursor = Number(address.searchParams.get("cursor")) || 0;
      sockets.handleUpgrade(request, socket, head, (opened) => {
        // The handshake is complete here, so an HTTP status can no longer be sent. If the terminal
        // doesn't take the connection, closing the socket is the only answer left.
        if (!terminals.connect(id, opened, cursor)) opened.close();
      });
    },
  });

  return {
    /** Returns the address. */
    async listen(port: number, hostname: string) {
      // With port 0 the system picks the port, so the address has to come from the server and
      // can't be built from the arguments.
      url = await server.listen(port, hostname);
      return url;
    },
    // Works without `this`, so it can be handed on as a bare function, as the tests do with
    // `t.after`.
    async stop() {
      ending.abort();
      engine.mcpSignIns.dispose();
      // Runs are ended and awaited while the instances and the database they work with still
      // exist. The database closes last because the steps before it may still store something.
      await runs.abortAll();
      await Promise.all([instances.dropAll(), terminals.dispose(), server.close()]);
      database.close();
    },
  };
}
