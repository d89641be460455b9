// Failures and days in the words of people.

// What others say, and what that means to whoever reads or writes here.
const meanings = [
  [/write tools are disabled/, 'Saving to the wiki is switched off on this computer.'],
  [/nobody is signed in/, "You aren't signed in."],
  [/sign-in has expired/, 'Your sign-in has expired.'],
  [/doesn't tell \d+ documents/, 'Many documents are missing at the service. They stay here for now.'],
  [/HTTP 403/, "You aren't allowed to do this."],
  [/HTTP 413|longer than \d+ bytes/, 'The text is too long for one document.'],
  [/not found in local cache/, "It isn't on this computer. It may have been removed, or not have arrived yet."],
  [/(HTTP|status:) (5|429)/, "The service can't answer at the moment."],
  [/(HTTP|status:) \d/, "The service didn't understand what Pelora asked."],
  [/disk( is)? full|no space left|quota/i, "This computer's disk is full."],
  [/\/drafts\b/, "Pelora can't write to its own folder."],
  [/the bridge has ended|bridge_port|^read .*config\.json.*no such file/i, 'Pelora is still starting.'],
  [/config\.json/, "Pelora's settings can't be read."],
  [/local folder/, "The folder can't be opened."],
  [/certificate (is not yet valid|has expired)/,
   "Your clock may be wrong. The service's certificate isn't valid today."],
  [/certificate|ssl/i, "The connection to the service isn't safe."],
  [/in the middle of/, 'The connection breaks off too early.'],
  [/host not found|no route|connect|no answer|silent|in time|too long|too slowly|deadline|timed out|unreachable|proxy|a list expected|web page/i,
   "Can't reach the service."],
];

export function plainly(error) {
  const reason = String(error?.message ?? error);
  const known = meanings.find(([words]) => words.test(reason));
  return known ? known[1] : `${reason[0]?.toUpperCase() ?? ''}${reason.slice(1)}.`;
}

const part = (time, options) => new Intl.DateTimeFormat('en', options).format(time);
const clock = new Intl.DateTimeFormat('en-GB', { timeStyle: 'short' });

// By the calendar: what was written late last night is from yesterday.
export function dayOf(text, now = new Date()) {
  const time = new Date(text);
  if (Number.isNaN(time.getTime())) return '';
  const midnight = (day) => new Date(day.getFullYear(), day.getMonth(), day.getDate());
  const days = Math.round((midnight(now) - midnight(time)) / 86_400_000);
  if (days === 0) return `Today, ${clock.format(time)}`;
  if (days === 1) return 'Yesterday';
  if (days > 1 && days < 7) return part(time, { weekday: 'long' });
  return `${time.getDate()} ${part(time, { month: 'short' })} ${time.getFullYear()}`;
}
