// Speaks JSON lines with the bridge over standard input and output, and does turns for it with the user's `claude`.
// Ends, with all that it started, when its input ends. Needs Node.js 18 and nothing else.
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';

import { Claude, program, untilReady } from './claude.mjs';
import { isOver, Turn } from './turn.mjs';

const turns = new Map(); // those that run, by claude's name for the conversation

const write = (line) => process.stdout.write(`${JSON.stringify(line)}\n`);

async function describe() {
  const claude = new Claude(['--setting-sources', 'user', '--strict-mcp-config'], homedir(), () => {});
  const hangs = setTimeout(() => claude.end(), untilReady);
  try {
    const [{ stdout }, { models, account }] = await Promise.all([
      promisify(execFile)(program, ['--version'], { timeout: untilReady }),
      claude.ask({ subtype: 'initialize' }),
    ]);
    const signedOut = account?.tokenSource === 'none' && !account.apiKeySource && account.apiProvider === 'firstParty';
    return {
      info: {
        version: stdout.split(' ')[0].trim(),
        protocolVersion: '1',
        health: signedOut ? 'authentication-required' : 'ready',
        models: models.map(({ value, resolvedModel, displayName, supportedEffortLevels }) => ({
          id: value,
          label: displayName,
          contextWindow: resolvedModel?.endsWith('[1m]') ? 1_000_000 : 200_000,
          reasoningEfforts: supportedEffortLevels,
        })),
      },
    };
  } finally {
    clearTimeout(hangs);
    claude.finish();
  }
}

async function begin(request) {
  const { op, segmentId, nativeSessionRef } = request;
  const id = op === 'resume' ? nativeSessionRef : randomUUID();
  // The bridge begins one at a time: what is still there was given up before claude was ready.
  while (turns.has(id)) await turns.get(id).stop();
  const emit = (event) => write({ type: 'event', segmentId, nativeSessionRef: id, event });
  const turn = new Turn(request, id, emit);
  turns.set(id, turn);
  turn.ended.then(() => turns.delete(id));
  await turn.start();
  return { nativeSessionRef: id };
}

function running({ nativeSessionRef }) {
  const turn = turns.get(nativeSessionRef);
  if (!turn) throw isOver();
  return turn;
}

const operations = {
  describe,
  start: begin,
  resume: begin,
  steer: (request) => running(request).steer(request.message),
  interrupt: (request) => running(request).interrupt(),
  'permission.resolve': (request) => running(request).resolve(request.requestId, request),
  'question.resolve': (request) => running(request).resolve(request.requestId, request),
  stop: ({ nativeSessionRef }) => turns.get(nativeSessionRef)?.stop(),
};

async function answer(line) {
  const request = JSON.parse(line);
  try {
    write({ type: 'response', id: request.id, ok: true, ...(await operations[request.op](request)) });
  } catch ({ code = request.op, message }) {
    write({ type: 'response', id: request.id, ok: false, error: { code: `${code}`, message } });
  }
}

process.stdout.on('error', () => process.exit()); // nobody reads any more
createInterface({ input: process.stdin })
  .on('line', answer)
  .on('close', async () => {
    await Promise.all([...turns.values()].map((turn) => turn.stop()));
    process.exit();
  });
