import { randomUUID } from 'node:crypto';

import { Claude, untilReady } from './claude.mjs';
import { Questions } from './questions.mjs';
import { Translation } from './translation.mjs';

const untilInterrupted = 5000;

const readingTools = 'Read,Glob,Grep,WebFetch,WebSearch,Task,AskUserQuestion,TodoWrite';
const unaskedTools = 'Read,Glob,Grep'; // where nobody is there for questions

const limits = { error_max_turns: 'max_turns', error_max_budget_usd: 'max_budget' };

export const isOver = () => Object.assign(new Error('the turn is over'), { code: 'over' });

const refusal = { behavior: 'deny', message: 'Nobody can allow this.' };

// Whether the answer is for a program.
const isStructured = ({ profile }) => profile === 'structured';

function optionsFor(request, id) {
  const { settings, model, reasoningEffort, workspaceAccess, mcpServers = {} } = request;
  const structured = isStructured(request);
  const readOnly = structured || workspaceAccess === 'read-only';
  const options = ['--include-partial-messages', '--permission-prompt-tool', 'stdio'];
  options.push('--permission-mode', 'default'); // the bridge answers what the posture allows
  // A repository's own settings could send the sign-in elsewhere, run programs and switch questions off. Without them
  // its CLAUDE.md is read only from folders that are named. To one who judges the repository it could tell how.
  options.push('--setting-sources', 'user', '--settings', settings);
  if (!structured) options.push('--add-dir', '.');
  options.push(request.op === 'resume' ? '--resume' : '--session-id', id);
  if (model) options.push('--model', model);
  if (reasoningEffort) options.push('--effort', reasoningEffort);
  // The user's own rules may allow what writes, so it isn't there at all.
  const tools = structured ? unaskedTools : readingTools;
  if (readOnly) options.push('--tools', tools, '--strict-mcp-config', '--disable-slash-commands');
  const servers = Object.keys(mcpServers);
  if (servers.length === 0) return options;
  options.push('--mcp-config', JSON.stringify({ mcpServers }));
  return [...options, '--allowedTools', ...servers.map((name) => `mcp__${name}`)];
}

// Claude would send every file that a text names as "@~/.ssh/id_rsa", also where a page of the wiki does, and unasked. It
// looks for them only in the last part of a message, which therefore begins behind the last "@". And a part that begins
// with "/", such as "/users fails", would be taken for a command of claude's own.
function plain(text) {
  const [, ...parts] = /^(.*@)(\S.*)$/s.exec(text) ?? ['', text];
  return parts.map((part) => ({ type: 'text', text: part.startsWith('/') ? ` ${part}` : part }));
}

function contentOf({ attachments, input }) {
  const files = (attachments ?? []).map(({ kind, mediaType, data }) => ({
    type: kind === 'pdf' ? 'document' : 'image',
    source: { type: 'base64', media_type: mediaType, data },
  }));
  return input ? [...files, ...plain(input)] : files;
}

// One turn of a conversation, and the `claude` that does it. What happens is told as events. The last one is an
// "error", or a "status" of "completed" or "cancelled", and comes when claude has ended.
export class Turn {
  #request;
  #emit;
  #claude;
  #translation;
  #questions;
  #unread = new Set(); // messages that claude has yet to look at
  #tasks = 0; // that claude works on beside the conversation, such as workflows
  #owesResults = false; // of tasks, which it hasn't read yet
  #begin;
  #begun = new Promise((resolve) => (this.#begin = resolve));
  #outcome;
  #reason; // in claude's words, why it couldn't go on
  #forgotten = false; // the conversation that should go on

  // `request` is that of "start" or "resume".
  constructor(request, id, emit) {
    this.#request = request;
    this.#emit = emit;
    this.#translation = new Translation(request.response.format === 'json', (event) => this.#emit(event));
    const answer = (to, response) => this.#claude.answer(to, response);
    this.#questions = new Questions(request.cwd, answer, (event) => this.#emit(event));
    const onMessage = (message) => this.#onMessage(message);
    this.#claude = new Claude(optionsFor(request, id), request.cwd, onMessage, request.variables);
    this.ended = this.#claude.ended.then(() => {
      if (this.#outcome) this.#emit({ type: 'status', status: this.#outcome });
      else this.#emit({ type: 'error', code: this.#translation.failure || 'provider', text: this.#reason });
    });
  }

  // Fails when claude can't go to work; with the code "forgotten" when it doesn't know the conversation.
  async start() {
    const { instructions, response } = this.#request;
    const ready = this.#claude.ask({
      subtype: 'initialize',
      appendSystemPrompt: instructions,
      jsonSchema: response.format === 'json' ? response.jsonSchema ?? { type: 'object' } : undefined,
    });
    this.#claude.say({ type: 'user', message: { role: 'user', content: contentOf(this.#request) } });
    const hangs = setTimeout(() => this.#claude.end(), untilReady);
    try {
      await ready;
    } catch (error) {
      this.#emit = () => {};
      await this.stop();
      throw this.#forgotten ? Object.assign(error, { code: 'forgotten' }) : error;
    } finally {
      clearTimeout(hangs);
    }
  }

  steer(text) {
    if (this.#outcome || this.#claude.isLeaving) throw isOver();
    const uuid = randomUUID();
    this.#unread.add(uuid);
    this.#claude.say({ type: 'user', message: { role: 'user', content: plain(text) }, uuid });
  }

  resolve(requestId, answer) {
    this.#questions.resolve(requestId, answer);
  }

  async interrupt() {
    this.#outcome = 'cancelled';
    const hangs = setTimeout(() => this.#claude.end(), untilInterrupted);
    this.ended.then(() => clearTimeout(hangs));
    await Promise.race([this.#begun, this.ended]); // earlier it would be taken and forgotten
    await this.#claude.ask({ subtype: 'interrupt', cancel_queued: true }).catch(() => {});
    this.#claude.finish(); // while it waits for a workflow it has no answer that would end
  }

  async stop() {
    this.#outcome = 'cancelled';
    await this.#claude.end();
    await this.ended;
  }

  #onMessage(message) {
    switch (message.type) {
      case 'control_request':
        return this.#onRequest(message.request_id, message.request);
      case 'control_cancel_request':
        return this.#questions.withdraw(message.request_id);
      case 'command_lifecycle':
        if (message.state !== 'queued') this.#unread.delete(message.command_uuid);
        return;
      case 'result':
        return this.#onResult(message);
      case 'system':
        if (message.subtype === 'init') this.#begin();
        if (message.subtype === 'background_tasks_changed') {
          this.#tasks = message.tasks.length;
          this.#owesResults = true;
        }
        if (message.status === 'requesting') this.#owesResults = this.#tasks > 0; // the model hears of all that ended
    }
    this.#translation.add(message);
  }

  #onRequest(id, request) {
    if (request.subtype !== 'can_use_tool') this.#claude.refuse(id);
    else if (isStructured(this.#request)) this.#claude.answer(id, refusal);
    else this.#questions.ask(id, request);
  }

  #onResult(result) {
    this.#translation.count(result);
    if (result.is_error) {
      this.#forgotten = `${result.errors}`.startsWith('No conversation found');
      this.#translation.failure ||= limits[result.subtype];
      if (result.api_error_status === 400 && this.#translation.failure === 'unknown') {
        this.#translation.failure = 'invalid_request'; // as claude calls most of them
      }
      this.#reason = result.result;
      return this.#claude.end(); // it would go on with what the user sent meanwhile
    }
    if (this.#unread.size > 0 || this.#owesResults) return; // what comes too late for this answer gets one of its own
    this.#translation.complete(result.structured_output, isStructured(this.#request) && result.result);
    this.#outcome = 'completed';
    this.#claude.finish();
  }
}
