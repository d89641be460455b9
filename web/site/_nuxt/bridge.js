// The way to the bridge, the local program that keeps the offline wiki.

const { invoke, listen } = window.pelora;
let port; // undefined while no bridge answers

const url = (path) => `http://127.0.0.1:${port}${path}`;

// Runs one of the bridge's tools and gives its result. Its error's text is the rejection's message.
export async function runTool(name, args = {}, signal) {
  port ??= await invoke('bridge_get_port');
  const response = await fetch(url('/mcp/messages'), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }),
    signal,
  });
  const { result, error } = await response.json();
  if (error) throw new Error(error.message);
  if (result.isError) throw new Error(result.content[0].text);
  return result;
}

// The same for tools that answer with data.
export const askTool = async (...call) => JSON.parse((await runTool(...call)).content[0].text);

// Tells `changed` what the bridge says of itself whenever it starts to answer, and null when it has ended.
export function followBridge(changed) {
  let looking = false;
  const look = async () => {
    if (looking) return;
    looking = true;
    try {
      port = await invoke('bridge_get_port');
      changed(await (await fetch(url('/info'))).json());
    } catch {
      port = undefined;
      setTimeout(look, 1000);
    }
    looking = false;
  };
  listen('bridge-terminated', () => {
    port = undefined;
    changed(null);
    look();
  });
  listen('bridge-log', () => port ?? look()); // it may have just come up
  look();
}
