import { homedir } from 'node:os';
import path from 'node:path';

const isOutside = (file) => file.split(path.sep)[0] === '..';

// As people know the place: from the folder of the work, or from their home.
function shown(file, folder) {
  const fromFolder = path.relative(folder, file);
  if (!isOutside(fromFolder)) return fromFolder;
  const fromHome = path.relative(homedir(), file);
  return isOutside(fromHome) ? file : `~/${fromHome}`;
}

// What claude asks the user in one turn: whether it may use a tool, and questions of its own.
export class Questions {
  #waiting = new Map(); // what does something with the answer, by the ids of the events
  #folder;
  #answer;
  #emit;

  // `folder` is where claude works. `answer(id, response)` goes to claude.
  constructor(folder, answer, emit) {
    this.#folder = folder;
    this.#answer = answer;
    this.#emit = emit;
  }

  ask(id, { tool_name: tool, input, description }) {
    if (tool === 'AskUserQuestion') return this.#askNext(id, input, {});
    if (input.plan) this.#emit({ type: 'plan.updated', summary: input.plan });
    this.#waiting.set(id, ({ decision, message }) => {
      const allows = decision === 'allow';
      const refusal = { behavior: 'deny', message: message || 'The user said no.' };
      this.#answer(id, allows ? { behavior: 'allow', updatedInput: input } : refusal);
    });
    // What the arguments of a tool server mean, nobody knows here: "command" may be none for a shell.
    const isOfServer = tool.startsWith('mcp__');
    const { command, file_path: file, notebook_path: notebook, url } = isOfServer ? {} : input;
    const place = file ?? notebook;
    const subject = command ? input.description : place ? shown(place, this.#folder) : url ?? description;
    const permission = {
      requestId: id,
      action: tool,
      reason: isOfServer ? undefined : subject,
      command,
      arguments: input,
      workingDirectory: this.#folder,
    };
    this.#emit({ type: 'permission.requested', permission });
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
    this.#emit({ type: 'question.requested', question: { requestId, prompt, options: labels } });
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
