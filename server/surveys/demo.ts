/*
 * Fills the tables with sample surveys: one that is over, several that run and a draft.
 * addDemoPolls walks the samples and stores each poll, then its questions, their answers and the
 * votes, as every row needs the id of the one above it. All times are reckoned from the moment of
 * the call, so the samples keep their age whenever the data is made. The rows go straight into the
 * tables, past the checks of the request paths, so the samples themselves must keep to the answer
 * limits.
 */
import type { Demo } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { addNotification } from '../notifications/tables';
import { voteId, type Poll } from './tables';

const HOUR = 3600;
const DAY = 24 * HOUR;
/**
 * The invitees of every sample. Names here, and those of creators and voters, must be keys of the
 * demo's userIds.
 */
const TEAM = ['lene', 'mara', 'jonas', 'henrik', 'nadia', 'petra', 'yusuf', 'pavel', 'karim', 'greta'];

/** A text, or a number of days from today; then who chose it, and how many may. */
type Option = [what: string | number, voters?: string, limit?: number];

/**
 * The picked fields are copied into the poll as they are; the others are instructions that
 * addDemoPolls translates.
 */
interface Sample extends Pick<Poll, 'name' | 'description' | 'privacy_type'> {
  creator: string;
  daysOld: number;
  /** How many days it runs. */
  days?: number;
  isDraft?: boolean;
  /**
   * The limit is how many answers one person may choose, with null for no limit. The limit inside
   * an option is how many people may choose that option.
   */
  questions: [name: string, limit: number | null, options: Option[]][];
}

/**
 * In the first aid course, the first date has three voters and a limit of 3, so it is full and a
 * fourth person would be refused.
 */
const samples: Sample[] = [
  {
    name: 'Radios for field service',
    description: 'Your verdict after the trial',
    privacy_type: 'open',
    creator: 'lene',
    daysOld: 40,
    days: 14,
    questions: [
      [
        'Which radio should we buy?',
        1,
        [
          ['The light one', 'mara jonas petra'],
          ['The one with the long battery life', 'lene henrik nadia yusuf pavel karim greta'],
        ],
      ],
    ],
  },
  {
    name: 'First aid course',
    description: 'Pick one of three dates',
    privacy_type: 'open',
    creator: 'mara',
    daysOld: 9,
    questions: [
      [
        'Which day suits you?',
        1,
        [
          [12, 'mara jonas petra', 3],
          [14, 'henrik', 3],
          [19, 'nadia yusuf', 6],
        ],
      ],
    ],
  },
  {
    name: 'How is your workload?',
    description: 'One question, one minute',
    privacy_type: 'anonymous',
    creator: 'lene',
    daysOld: 6,
    questions: [
      [
        'How were the last four weeks?',
        1,
        [
          ['Calm', 'petra'],
          ['About right', 'jonas nadia karim'],
          ['Too much', 'henrik yusuf'],
        ],
      ],
    ],
  },
  {
    name: 'Winter on-call rota',
    description: 'Which weeks can you cover?',
    privacy_type: 'hidden',
    creator: 'lene',
    daysOld: 4,
    days: 21,
    questions: [
      [
        'I can cover',
        null,
        [
          ['The first week', 'jonas pavel'],
          ['The second week', 'pavel henrik nadia'],
          ['The third week', 'yusuf'],
        ],
      ],
    ],
  },
  {
    name: 'Life in the new control room',
    description: 'Help us plan the first weeks after the move',
    privacy_type: 'open',
    creator: 'lene',
    daysOld: 2,
    questions: [
      [
        'When do shifts start?',
        1,
        [
          ['06:00, as today', 'greta jonas'],
          ['06:30', 'lene nadia petra yusuf'],
          ['07:00', 'karim pavel', 4],
        ],
      ],
      [
        'What is still missing?',
        3,
        [
          ['Desks that adjust in height', 'lene greta nadia petra yusuf karim pavel'],
          ['A quiet corner for calls', 'nadia petra jonas karim'],
          ['Dimmable light for the night shift', 'lene jonas pavel'],
          ['More lockers'],
        ],
      ],
      [
        'When do we celebrate?',
        1,
        [
          [20, 'lene greta petra karim pavel'],
          [23, 'nadia yusuf jonas'],
        ],
      ],
    ],
  },
  {
    name: 'Training wishes',
    description: 'Courses for the coming year',
    privacy_type: 'open',
    creator: 'lene',
    daysOld: 1,
    isDraft: true,
    questions: [
      [
        'Which course would help you most?',
        2,
        [['Control systems'], ['Working at height'], ['Leading a team']],
      ],
    ],
  },
];

export function addDemoPolls({ state, userIds }: Demo): void {
  // The exclamation mark only quiets the type check: a misspelt name would put undefined among the
  // ids.
  const idsOf = (names: string[]) => names.map((name) => userIds.get(name)!);
  const { company_id } = state.membershipsByUser.first(userIds.get('lene')!)!;
  for (const { creator, daysOld, days, isDraft, questions, ...header } of samples) {
    const created = unixNow() - daysOld * DAY;
    // Without days, the survey has neither start nor end. With 40 days of age and 14 to run, it
    // ended 26 days ago; with 4 and 21, it has 17 left.
    const poll_id = state.polls.add({
      ...header,
      company_id,
      creator_id: userIds.get(creator)!,
      created,
      modified: created,
      start_time: days ? created : null,
      end_time: days ? created + days * DAY : null,
      published_at: isDraft ? null : created,
      invite_to: 'users',
      invite_ids: idsOf(TEAM),
      watcher_ids: idsOf([creator]),
      archiver_ids: [],
    }).id;
    // Votes and polls written here notify nobody, so this one invitation is added by hand.
    if (header.privacy_type === 'hidden')
      addNotification(state, userIds.get('mara')!, 'poll_invited', poll_id);

    for (const [position, [name, answer_limit, options]] of questions.entries()) {
      // The first option decides the type of the whole question, so texts and day numbers must not
      // be mixed in one.
      const type = typeof options[0][0] === 'number' ? 'date' : 'text';
      const question_id = state.pollQuestions.add({
        poll_id,
        name,
        type,
        answer_limit,
        position,
        created,
      }).id;
      // This position counts the answers within their question and hides the outer one, which
      // counts the questions.
      for (const [position, [what, voters, answer_limit = null]] of options.entries()) {
        const answer = state.pollAnswers.add({
          ...contentOf(what),
          question_id,
          allday: false,
          answer_limit,
          position,
          created,
        });
        // An option without voters, such as the lockers, gets an answer row but no vote.
        for (const user_id of idsOf(voters?.split(' ') ?? [])) {
          const id = voteId(question_id, user_id);
          // A person has one vote row per question, so a further choice extends it. Whoever covers
          // the first and the second week gets a row with one id, which is then replaced by a row
          // with both.
          const answer_ids = [...(state.pollVotes.get(id)?.answer_ids ?? []), answer.id];
          state.pollVotes.put({ id, poll_id, question_id, user_id, answer_ids, time: created + HOUR });
        }
      }
    }
  }
}

function contentOf(what: Option[0]) {
  if (typeof what === 'string') return { answer_text: what, start_time: null, end_time: null };
  // A 12 becomes the day twelve days from now, from 15:00 to 17:00 by the server's clock. setHours
  // returns milliseconds, hence the division.
  const start_time = new Date((unixNow() + what * DAY) * 1000).setHours(15, 0, 0, 0) / 1000;
  return { answer_text: '', start_time, end_time: start_time + 2 * HOUR };
}
