import { daysOfEvent } from '../../client/base/event-days';
import type { Span } from './series';
import type { StoredEvent } from './tables';

const MAX_LINE_BYTES = 75;

const instant = (seconds: number) => new Date(seconds * 1000).toISOString().replace(/[-:]|\.\d+/g, '');

const escape = (text: string) =>
  text
    .replace(/[\\;,]/g, '\\$&')
    .replace(/\r\n?|\n/g, '\\n')
    .replace(/\p{Cc}/gu, ' ');

/** A long line goes on after a line break and a blank, never within a character. */
function fold(line: string): string {
  let folded = '';
  let bytes = 0;
  for (const character of line) {
    const size = Buffer.byteLength(character);
    if (bytes + size > MAX_LINE_BYTES) {
      folded += '\r\n ';
      bytes = 1;
    }
    folded += character;
    bytes += size;
  }
  return folded;
}

function timeLines({ allday }: StoredEvent, span: Span): string[] {
  if (!allday) return [`DTSTART:${instant(span.start)}`, `DTEND:${instant(span.end)}`];
  const { first, last } = daysOfEvent({ ...span, allDay: true });
  return [
    `DTSTART;VALUE=DATE:${first.format('YYYYMMDD')}`,
    `DTEND;VALUE=DATE:${last.add(1, 'day').format('YYYYMMDD')}`,
  ];
}

function eventLines(event: StoredEvent, spans: readonly Span[]): string[] {
  const isSeries = event.repeat !== 'none';
  const texts = Object.entries({
    SUMMARY: event.name,
    LOCATION: event.location,
    DESCRIPTION: event.description,
  })
    .filter(([, text]) => text)
    .map(([name, text]) => fold(`${name}:${escape(text)}`));
  return (isSeries ? spans : [event]).flatMap((span) => [
    'BEGIN:VEVENT',
    `UID:event-${event.id}${isSeries ? `-${span.start}` : ''}@tolvarin`,
    `DTSTAMP:${instant(event.last_modified)}`,
    ...timeLines(event, span),
    ...texts,
    'END:VEVENT',
  ]);
}

/**
 * A calendar file (RFC 5545). A series is written date by date within the window: a rule would be read by the
 * subscriber's clock and would skip short months, and so give other dates than the client shows.
 */
export function writeICalendar(
  name: string,
  dates: readonly { event: StoredEvent; spans: readonly Span[] }[],
): string {
  return [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Tolvarin//Calendar//EN',
    fold(`X-WR-CALNAME:${escape(name)}`),
    ...dates.flatMap(({ event, spans }) => eventLines(event, spans)),
    'END:VCALENDAR',
    '',
  ].join('\r\n');
}
