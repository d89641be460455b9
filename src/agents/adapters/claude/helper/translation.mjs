// What is told in another way than as the call of a tool.
const quietTools = ['AskUserQuestion', 'StructuredOutput', 'TodoWrite', 'EnterPlanMode', 'ExitPlanMode'];

// Makes the events of one turn from what claude says.
export class Translation {
  failure = ''; // why claude couldn't go on
  #emit;
  #structured;
  #answer = []; // the texts between the calls of tools
  #streamed = false;
  #tools = new Map(); // the names of those that run, by the ids of their calls
  #context; // how full the model's memory is
  #model = '';

  // The answer to a request for JSON is only told as a whole.
  constructor(structured, emit) {
    this.#structured = structured;
    this.#emit = emit;
  }

  add(message) {
    const ofSubagent = Boolean(message.parent_tool_use_id);
    if (message.type === 'system') this.#onNews(message);
    if (message.type === 'stream_event' && !ofSubagent) this.#stream(message.event);
    if (message.type === 'assistant') this.#onAgent(message, ofSubagent);
    if (message.type === 'user') this.#onResults(message.message.content);
  }

  #onNews({ subtype, status, model }) {
    if (subtype === 'init') this.#model = model;
    if (subtype === 'status' && status === 'compacting') this.#progress('Summing up the conversation so far');
    if (subtype === 'api_retry') this.#progress('The model did not answer; trying again');
  }

  #progress(summary) {
    this.#emit({ type: 'progress', summary });
  }

  #stream({ type, content_block: block, delta }) {
    if (this.#structured) return;
    const begins = type === 'content_block_start' && block.type === 'text';
    if (begins && this.#streamed) this.#emit({ type: 'text.delta', text: '\n\n' });
    if (delta?.type !== 'text_delta') return;
    this.#streamed = true;
    this.#emit({ type: 'text.delta', text: delta.text });
  }

  #onAgent({ message, error }, ofSubagent) {
    if (error) return (this.failure = error); // the text says so, too
    if (!ofSubagent) this.#countContext(message.usage);
    for (const block of message.content) {
      if (block.type === 'tool_use') this.#startTool(block);
      if (ofSubagent) continue;
      if (block.type === 'text') this.#answer.push(block.text);
      if (block.type === 'thinking') this.#emit({ type: 'reasoning.summary', summary: block.thinking });
    }
  }

  #startTool({ id, name, input }) {
    if (name === 'TodoWrite') {
      const steps = input.todos.map(({ status, content }) => `[${status}] ${content}`);
      this.#emit({ type: 'plan.updated', summary: steps.join('\n') });
    }
    if (quietTools.includes(name)) return;
    this.#tools.set(id, name);
    const command = name === 'Bash' ? input?.command : undefined;
    this.#emit({ type: 'tool.started', tool: { id, name, status: 'running', command } });
  }

  #onResults(content) {
    if (!Array.isArray(content)) return;
    for (const { type, tool_use_id: id, is_error: failed } of content) {
      const name = this.#tools.get(id);
      if (type !== 'tool_result' || !name) continue;
      this.#tools.delete(id);
      const status = failed ? 'failed' : 'completed';
      this.#emit({ type: `tool.${status}`, tool: { id, name, status } });
    }
  }

  #countContext({ input_tokens: fresh, cache_read_input_tokens: read = 0, cache_creation_input_tokens: written = 0 }) {
    this.#context = { contextInputTokens: fresh + read + written, contextCachedTokens: read + written };
  }

  // What claude has used so far, as the end of each answer tells it.
  count({ modelUsage = {} }) {
    const models = Object.values(modelUsage);
    if (models.length === 0) return;
    const sum = (count) => models.reduce((total, model) => total + (model[count] ?? 0), 0);
    const readTokens = sum('cacheReadInputTokens');
    const writeTokens = sum('cacheCreationInputTokens');
    const usage = {
      inputTokens: sum('inputTokens'),
      outputTokens: sum('outputTokens'),
      cachedTokens: readTokens + writeTokens,
      cacheSplit: { readTokens, writeTokens },
      costMicros: Math.round(sum('costUSD') * 1e6),
      contextMaxTokens: modelUsage[this.#model]?.contextWindow,
      ...this.#context,
    };
    this.#emit({ type: 'usage', usage });
  }

  // `last` is the agent's last message, where nothing else is wanted.
  complete(structured, last) {
    this.#emit({ type: 'message.completed', text: last || this.#answer.join('\n\n'), structured });
  }
}
