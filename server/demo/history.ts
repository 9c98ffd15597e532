// The histories are plain text, so that they read like chats:
//
//   @ -3                 three working days ago
//   09:10 lene re=09:03  who wrote when, and which message of that day they answer
//     Indented lines are the text.
//     + mara ilse        who liked it

import type { MessageRecord } from '../chats/tables';

export interface HistoryLine {
  /** Unix seconds. */
  time: number;
  by: string;
  /** "message", or what the chat itself notes, such as "joined". */
  kind: MessageRecord['kind'];
  text: string;
  likes: string[];
  /** Position of the answered line. */
  answers?: number;
  file?: string;
  /** Written as "via=broadcast". */
  broadcast?: boolean;
}

/** No history is written beyond this time of day. Earlier in the day, all of today's lines move back. */
const TODAY_ENDS = '11:30';

export function readHistory(text: string, now: Date): HistoryLine[] {
  const lines: (HistoryLine & { day: number; clock: string })[] = [];
  const shift = Math.max(0, timeOf(0, TODAY_ENDS, now) + 60 - now.getTime() / 1000);
  let day = 0;
  for (const row of text.split('\n')) {
    const current = lines.at(-1);
    if (row.startsWith('@')) day = Number(row.slice(1));
    else if (row.startsWith('  + ')) current!.likes = row.slice(4).split(' ');
    else if (row.startsWith('  ')) current!.text += (current!.text && '\n') + row.slice(2);
    else if (/^\d/.test(row)) {
      const [clock, by, ...rest] = row.split(' ');
      const options = Object.fromEntries(rest.map((part) => part.split('=')));
      const kind = (rest.find((part) => !part.includes('=')) ?? 'message') as MessageRecord['kind'];
      // Several lines within one minute follow each other at the pace of typing.
      const inMinute = lines.filter((line) => line.day === day && line.clock === clock).length;
      const time = timeOf(day, clock, now) + 4 + inMinute * 13 - (day === 0 ? shift : 0);
      lines.push({ day, clock, time, by, kind, text: '', likes: [], file: options['file'] });
      lines.at(-1)!.broadcast = options['via'] === 'broadcast';
      const answered = lines.findIndex((line) => line.day === day && line.clock === options['re']);
      if (answered >= 0) lines.at(-1)!.answers = answered;
    } else if (current) current.text += '\n';
  }
  return lines.map(({ clock: _clock, day: _day, ...line }) => ({ ...line, text: line.text.trimEnd() }));
}

/** A time of day on the day that lies so many working days back. */
function timeOf(workingDays: number, clock: string, now: Date): number {
  const date = new Date(now);
  for (let left = -workingDays; left > 0;) {
    date.setDate(date.getDate() - 1);
    if (date.getDay() % 6 !== 0) left--;
  }
  const [hours, minutes] = clock.split(':').map(Number);
  return date.setHours(hours, minutes, 0, 0) / 1000;
}
