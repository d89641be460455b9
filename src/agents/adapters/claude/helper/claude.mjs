import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { createInterface } from 'node:readline';

export const program = process.env.PELORA_CLAUDE_CLI_PATH || 'claude';

const always = ['-p', '--output-format', 'stream-json', '--input-format', 'stream-json', '--verbose'];

// Commands that claude runs live in sessions of their own: they would outlive it, or this helper, when either is
// killed. So this waits until its input closes, for whatever reason, and ends all that has the mark ($0) in its
// environment.
const keeper = `read -r _
for round in 1 2 3; do
  for found in $(grep -ls -- "$0" /proc/[0-9]*/environ); do
    found=\${found#/proc/}
    kill -9 "\${found%/environ}"
  done
done`;

export const untilReady = 60_000; // ms; so long it may take to start on a busy computer
const untilKilled = 2000; // ms, for claude to end its commands and write down the conversation

function environment(mark, variables) {
  // Of a claude that started the bridge: it would refuse to run within another one.
  const { CLAUDECODE, CLAUDE_CODE_ENTRYPOINT, ...inherited } = process.env;
  return {
    ...inherited,
    ...variables,
    CLAUDE_CODE_ENABLE_TASKS: '0', // plans come as one list
    PELORA_CLAUDE_TURN: mark,
  };
}

// One running `claude`, spoken to in JSON lines.
export class Claude {
  isLeaving = false; // and hears nothing any more
  #process;
  #asked = new Map(); // what answers our requests, by their ids

  // `onMessage` gets whatever claude says by itself.
  constructor(options, folder, onMessage, variables = {}) {
    const mark = randomUUID();
    const watch = spawn('sh', ['-c', keeper, mark], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] });
    this.#process = spawn(program, [...always, ...options], {
      cwd: folder || undefined,
      env: environment(mark, variables),
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    this.#process.stdin.on('error', () => {}); // its end tells more
    this.#process.on('exit', () => watch.stdin.end());
    this.#process.on('error', (error) => {
      console.error(error.message);
      watch.stdin.end();
    });
    createInterface({ input: this.#process.stdout }).on('line', (line) => this.#read(line, onMessage));
    const closed = new Promise((resolve) => this.#process.on('close', resolve));
    const swept = new Promise((resolve) => watch.on('exit', resolve));
    // When nothing of it is left.
    this.ended = Promise.all([closed, swept]).then(() => {
      this.#asked.forEach(({ reject }) => reject(new Error('claude ended')));
    });
  }

  // A message that isn't as expected costs nothing but itself.
  #read(line, onMessage) {
    let message = {};
    try {
      message = JSON.parse(line);
      if (message.type === 'control_response') this.#take(message.response);
      else onMessage(message);
    } catch (error) {
      console.error(`unexpected message from claude: ${error.message}`);
      if (message.type === 'control_request') this.refuse(message.request_id);
    }
  }

  #take({ request_id: id, subtype, response, error }) {
    const asked = this.#asked.get(id);
    this.#asked.delete(id);
    if (subtype === 'error') asked?.reject(new Error(error));
    else asked?.resolve(response ?? {});
  }

  say(message) {
    this.#process.stdin.write(`${JSON.stringify(message)}\n`);
  }

  ask(request) {
    const id = randomUUID();
    const answer = new Promise((resolve, reject) => this.#asked.set(id, { resolve, reject }));
    this.say({ type: 'control_request', request_id: id, request });
    return answer;
  }

  answer(id, response) {
    this.say({ type: 'control_response', response: { subtype: 'success', request_id: id, response } });
  }

  refuse(id) {
    this.say({ type: 'control_response', response: { subtype: 'error', request_id: id, error: 'not supported' } });
  }

  // Lets it leave by itself, or, when it doesn't, ends it.
  async finish() {
    this.isLeaving = true;
    this.#process.stdin.end();
    const late = setTimeout(() => this.end(), untilKilled);
    await this.ended;
    clearTimeout(late);
  }

  async end() {
    this.isLeaving = true;
    this.#process.kill('SIGTERM');
    const late = setTimeout(() => this.#process.kill('SIGKILL'), untilKilled);
    await this.ended;
    clearTimeout(late);
  }
}
