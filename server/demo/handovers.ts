// Three shifts a day over four weeks would be dull to write by hand, and dull to read if they were all alike.

const CREW = ['yusuf', 'pavel', 'henrik', 'ilse', 'bao', 'takeo', 'tobias'];
const REPORTS = [
  'All quiet, nothing open.',
  'One fault on line 7, fixed at the first visit.',
  'Transformer 12 runs warm. I have lowered the load, please look at it again at noon.',
  'Street light out at the ferry landing, field service knows.',
  'Two calls, both about the dog at the substation fence. The dog is fine.',
  'Frequency dipped to 49.94 Hz for a minute, no action needed.',
  'Station 14 reported an open door. It was the cleaning crew.',
  'Planned switching on line 3 is done, all labels are off.',
  'Battery test passed, the log is in the usual place.',
  'Ein Rückruf offen: Müllerhof, wegen Baustrom. Nummer liegt auf dem Tisch.',
  'Link to the neighbour network was slow, they restarted their side.',
];
const ANSWERS = ['Taken over, thanks.', 'Got it. Good night!', 'Übernommen, danke.', 'Thanks, I have it.'];
const SHIFTS = ['06:00', '14:00', '22:00'];

/** The shift notes of the on-call channel, written like the other histories. */
export function writeHandovers(days: number): string {
  const lines: string[] = [];
  for (let day = days; day >= 0; day--) {
    lines.push(`@ ${-day}`);
    // Today's later shifts are still to come.
    for (const [shift, time] of SHIFTS.slice(0, day === 0 ? 1 : 3).entries()) {
      const turn = (days - day) * 3 + shift;
      const [from, to] = [CREW[turn % CREW.length], CREW[(turn + 1) % CREW.length]];
      lines.push(`${time} ${from}`, `  ${REPORTS[(turn * 5) % REPORTS.length]}`);
      if (turn % 4 === 2) lines.push(`  + ${to}`);
      lines.push(`${time.replace(':00', ':04')} ${to}`, `  ${ANSWERS[turn % ANSWERS.length]}`);
    }
  }
  return lines.join('\n');
}
