// Quick capture. What is written is kept on this machine with every key, and goes only when the wiki has it.
import { runTool } from './bridge.js';

const $ = (id) => document.getElementById(id);
const note = $('note');
const draft = 'pelora.capture';

// What the user can do about a refusal of the bridge, by the words in it.
const remedies = [
  [/write tools are disabled/, 'Saving to the wiki is switched off on this machine. To allow it, set ' +
    '“write_enabled” to true in its config.json.'],
  [/nobody is signed in/, 'You are not signed in.'],
  [/bridge_port|^read .*config\.json/, 'Pelora is still starting. Try again in a moment.'],
];

function show(text, failed = false) {
  $('state').textContent = text;
  $('copy').hidden = !failed;
}

function keep() {
  const written = note.value.trim() !== '';
  if (written) localStorage.setItem(draft, note.value);
  else localStorage.removeItem(draft);
  $('save').disabled = !written;
  show(written ? 'Kept on this machine' : '');
}

async function save(event) {
  event?.preventDefault();
  const written = note.value;
  const [title, ...rest] = written.trim().split('\n');
  if (!title || $('save').disabled) return;
  $('save').disabled = true;
  show('Saving');
  try {
    await runTool('pelora_create_document', { title: title.replace(/^#+\s*/, ''), markdown: rest.join('\n').trim() });
    if (note.value === written) note.value = '';
    keep();
    show('Saved to your wiki');
  } catch (error) {
    const reason = String(error.message ?? error);
    const [, remedy] = remedies.find(([words]) => words.test(reason)) ?? [null, `Couldn't save: ${reason}.`];
    $('save').disabled = false;
    show(`${remedy} Your text stays here.`, true);
  }
  note.focus();
}

note.value = localStorage.getItem(draft) ?? '';
keep();
note.addEventListener('input', keep);
document.forms[0].addEventListener('submit', save);
$('copy').addEventListener('click', async () => {
  note.select();
  document.execCommand('copy');
});
addEventListener('keydown', (event) => {
  if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) save();
});
