/*
 * Lets the creator of a survey download its result as a CSV file. answerExport reads the posted
 * form, finds the survey and checks access; csvOf then builds one row per answer, with spanOf
 * writing out the times of date answers.
 */
import dayjs from 'dayjs';
import { CSVDelimiters, CsvEncoder, CsvExportConfig, LineEndings } from '../../client/base/csv';
import { daysOfOption } from '../../client/base/event-days';
import type { Caller } from '../company/access';
import { readDownloadForm } from '../files/download';
import type { RawRequest } from '../kernel/domain';
import { respond, type Api } from '../kernel/http';
import { languageOf, type Wording } from '../kernel/small-page';
import { isCreator, maySeePoll, maySeeVoters } from './access';
import { answersOf, questionsOf, voterIdsOf, type Answer, type Poll } from './tables';

const FORMAT = new CsvExportConfig(CSVDelimiters.Semicolon, LineEndings.CRLF, true);
/**
 * The type demands headings for each language of Wording. Their order must match the cells that
 * csvOf puts in a row.
 */
const HEADINGS: Record<keyof Wording, string[]> = {
  en: ['Question', 'Answer', 'Votes', 'Voters'],
  de: ['Frage', 'Antwort', 'Stimmen', 'Gewählt von'],
  ar: ['السؤال', 'الإجابة', 'الأصوات', 'المصوّتون'],
};

export async function answerExport(api: Api, { path, request, response }: RawRequest): Promise<void> {
  const sent = await readDownloadForm(api, path, request, response);
  if (!sent) return;
  const call = { state: api.state, user: sent.session.user };
  const poll = api.state.polls.get(Number(sent.form.get('poll_id')));
  // An unknown survey, an invisible one and somebody else's get the same 404, so the reply does
  // not tell which it was.
  if (!poll || !maySeePoll(call, poll) || !isCreator(call, poll)) return void response.writeHead(404).end();
  respond(response, 200, 'text/csv', csvOf(call, poll, languageOf(request)));
}

/**
 * The question's name is repeated in each of its rows, and a question without answers leaves none.
 */
export function csvOf(call: Caller, poll: Poll, language: keyof Wording = 'en'): string {
  const { state } = call;
  const rows = questionsOf(state, poll).flatMap((question) =>
    answersOf(state, question).map((answer) => {
      const voterIds = voterIdsOf(state, answer);
      // In an anonymous survey the names stay empty even for its creator. The number of votes
      // comes from voterIds, so it also counts voters whose user record is gone.
      const voters = maySeeVoters(call, poll) ? voterIds.flatMap((id) => state.users.get(id) ?? []) : [];
      const names = voters.map(({ first_name, last_name }) => `${first_name} ${last_name}`).join(', ');
      return [
        question.name,
        question.type === 'date' ? spanOf(answer) : answer.answer_text,
        String(voterIds.length),
        names,
      ];
    }),
  );
  return CsvEncoder.encode([HEADINGS[language], ...rows], FORMAT);
}

/** Whole days are the same everywhere. Times go by the server's clock and say so, as its reader's may differ. */
function spanOf({ start_time, end_time, allday }: Answer): string {
  // Compared with null, since 0 is a valid time.
  const [start, end] = [start_time, end_time].map((time) => (time === null ? null : new Date(time * 1000)));
  if (!start) return '';
  const days = allday ? daysOfOption(start, end) : null;
  const ends = days ? [days.first, days.last] : [start, ...(end ? [end] : [])].map((time) => dayjs(time));
  const texts = ends.map((moment) => moment.format(allday ? 'D.M.YYYY' : 'D.M.YYYY HH:mm'));
  // Equal texts merge, so a single whole day is printed once and not as a span from itself to
  // itself.
  const span = [...new Set(texts)].join(' – ');
  return allday ? span : `${span} (UTC${ends[0].format('Z')})`;
}
