import { homedir } from 'node:os';
import path from 'node:path';

const editTools = ['Edit', 'Write', 'MultiEdit', 'NotebookEdit'];

const isOutside = (file) => file.split(path.sep)[0] === '..';

// As people know the place: from the folder of the work, or from their home.
function shown(file, folder) {
  const fromFolder = path.relative(folder, file);
  const fromHome = path.relative(homedir(), file);
  return !isOutside(fromFolder) || isOutside(fromHome) ? fromFolder : `~/${fromHome}`;
}

// What claude asks the user in one turn: whether it may use a tool, and questions of its own.
export class Questions {
  #waiting = new Map(); // what does something with the answer, by the ids of the events
  #request;
  #allowed;
  #answer;
  #tell;

  // `allowed` keeps what needs no asking any more in this conversation. `answer(id, response)` goes to claude.
  constructor(request, allowed, answer, tell) {
    this.#request = request;
    this.#allowed = allowed;
    this.#answer = answer;
    this.#tell = tell;
  }

  ask(id, question) {
    const { tool_name: tool, input, description } = question;
    if (tool === 'AskUserQuestion') return this.#askNext(id, input, {});
    if (input.plan) this.#tell({ type: 'plan.updated', summary: input.plan });
    const file = input.file_path ?? input.notebook_path;
    const subject = input.command ?? (file ? shown(file, this.#request.cwd) : input.url);
    const edits = editTools.includes(tool);
    const plainEdit = edits && !/^(\.\.|~)/.test(subject) && question.decision_reason_type !== 'safetyCheck';
    const kind = plainEdit ? 'edits' : JSON.stringify([tool, subject]);

    const allow = () => this.#answer(id, { behavior: 'allow', updatedInput: input });
    if (this.#allowed.has(kind)) return allow();
    this.#waiting.set(id, ({ decision, scope }) => {
      if (decision !== 'allow') return this.#answer(id, { behavior: 'deny', message: 'The user said no.' });
      if (scope === 'session') this.#allowed.add(kind);
      allow();
    });
    // What the arguments of a tool server mean, nobody knows here: "command" may be none for a shell.
    const ofServer = tool.startsWith('mcp__');
    const told = { command: input.command, reason: input.command ? input.description : subject ?? description };
    const permission = {
      requestId: id,
      // Whoever decides for the user knows the edit tools as harmless.
      action: edits && !plainEdit ? 'Change in a protected place' : tool,
      ...(ofServer ? { arguments: input } : told),
      workingDirectory: this.#request.cwd,
      supportsSession: !this.#request.askedTools?.includes(tool),
    };
    this.#tell({ type: 'permission.requested', permission });
  }

  // One after the other, as people see them one by one.
  #askNext(id, input, answers) {
    const next = input.questions.find(({ question }) => !(question in answers));
    if (!next) return this.#answer(id, { behavior: 'allow', updatedInput: { ...input, answers } });
    const { question, options } = next;
    const requestId = `${id}-${Object.keys(answers).length + 1}`;
    this.#waiting.set(requestId, ({ answer }) => this.#askNext(id, input, { ...answers, [question]: answer }));
    const explained = options.filter((option) => option.description);
    const prompt = [question, ...explained.map((option) => `${option.label}: ${option.description}`)].join('\n');
    const labels = options.map((option) => option.label);
    this.#tell({ type: 'question.requested', question: { requestId, prompt, options: labels } });
  }

  // The user's word. What nobody waits for any more is passed over.
  resolve(requestId, answer) {
    const resolve = this.#waiting.get(requestId);
    this.#waiting.delete(requestId);
    resolve?.(answer);
  }

  withdraw(id) {
    this.#waiting.delete(id);
  }
}
