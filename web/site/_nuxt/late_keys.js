// Where a page is too busy to follow the keys, a click reaches it before those that were pressed earlier. They belong
// to the text that was being written, so the click waits for them.
const pause = 250; // ms without a key, and all have come
let lastKey = -pause;
let next = () => {}; // what a waiting click does
let clicked = 0;
let pressed; // the link or button where the first click of a double one was
const isWriting = () => performance.now() - lastKey < pause;
const first = { capture: true };

addEventListener('keydown', ({ target, timeStamp }) => {
  if (timeStamp > clicked) next();
  if (target.matches('input, textarea')) lastKey = performance.now();
}, first);

addEventListener('mousedown', (event) => {
  const { target, detail } = event;
  if (detail === 1) pressed = target.closest('a, button');
  const isSecond = detail > 1 && pressed; // it would choose a word of the text that "Undo" has brought
  if (isSecond || (isWriting() && !target.closest('input, textarea, select'))) event.preventDefault(); // or focus goes
}, first);

addEventListener('click', async (event) => {
  const { target, detail, timeStamp } = event;
  const isSecond = detail > 1; // of a double click: it would hit what the first one has brought
  if (!detail || !(isSecond || isWriting()) || !target.closest('a, button')) return; // Enter comes in its turn
  event.preventDefault();
  event.stopImmediatePropagation();
  if (isSecond) return;
  clicked = timeStamp;
  next = () => {
    [next, lastKey] = [() => {}, -pause];
    target.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail }));
  };
  while (isWriting()) await new Promise((passed) => setTimeout(passed, 20));
  next();
}, first);
