// The spaces of the wiki, by which the list can be narrowed.
import { askTool } from './bridge.js';
import { dayOf } from './words.js';

const select = document.getElementById('space');
const names = new Map();

export async function refreshSpaces() {
  const spaces = await askTool('pelora_list_spaces');
  for (const { id, name } of spaces) names.set(id, name);
  const chosen = select.value;
  select.replaceChildren(select.options[0], ...spaces.map(({ id, name }) => new Option(name, id)));
  select.value = chosen;
  if (select.selectedIndex < 0) chooseAllSpaces(); // it has been removed
  select.hidden = !spaces.length;
}

// Another wiki has others.
export function forgetSpaces() {
  names.clear();
  select.replaceChildren(select.options[0]);
  select.hidden = true;
  chooseAllSpaces();
}

export function chooseAllSpaces() {
  select.value = '';
  select.dispatchEvent(new Event('change'));
}

// For a tool's arguments.
export const chosenSpace = () => (select.value ? { space_id: Number(select.value) } : {});

// Where a document belongs, and when it was last changed. Each runs in its own direction.
export const originOf = ({ space_id: space, updated }) =>
  [names.get(space), dayOf(updated)].filter(Boolean).map((part) => `\u2068${part}\u2069`).join(' · ');
