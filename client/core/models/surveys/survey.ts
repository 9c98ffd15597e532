/*
 * Models a survey with its header, questions and answers, and works out the state that depends on
 * the present time. Survey reads one flat record twice, once for the details and once for the
 * questions. Texts meant for the screen pass through displayText, and times become dates that can
 * be turned back into unix seconds for sending. A question checks its answer limit on each
 * assignment and announces the result to its subscribers.
 */
import { SurveyAnswerType, PollPrivacyType } from '@base/protocol/states';
import type { PollAnswerJson, PollJson, PollQuestionJson } from '@base/protocol/surveys';
import { displayText } from '@base/text/display-text';
import { Subject } from 'rxjs';
import {
  asSent,
  flag,
  integer,
  integerOr,
  integerOrNone,
  integerOrZero,
  listOf,
  modelOf,
  text,
  time,
  timeOrNone,
  unixSeconds,
  type Json,
  type Loose,
} from '../reading';
import { User } from '../people/user';
export { SurveyAnswerType, PollPrivacyType } from '@base/protocol/states';

export type SurveyStatus = 'draft' | 'notStarted' | 'active' | 'finished';

const displayed = (sent: Json): string => displayText(text(sent));

/** One answer that a question offers. */
export class SurveyAnswer extends modelOf<PollAnswerJson>()({
  id: integer,
  type: (sent): SurveyAnswerType => sent,
  answerText: displayed,
  allday: flag,
  startTime: timeOrNone,
  endTime: timeOrNone,
  answerCount: integerOrNone,
  /** how many participants may choose this answer */
  answerLimit: integerOrNone,
  answerLimitReached: flag,
  created: time,
  modified: time,
  /** who chose it */
  users: (sent) => listOf(User, sent),
  /** by the signed-in user */
  isSelected: flag,
}) {
  /**
   * The constructor of the base class reads every field from nothing, which leaves type undefined.
   * This initialiser runs after it and gives a new answer a usable type; deserialize later
   * replaces it with the sent one.
   */
  override type = SurveyAnswerType.Text;

  /**
   * A shallow copy: the dates and the list of users are shared with the original.
   */
  static clone(answer: SurveyAnswer): SurveyAnswer {
    return Object.assign(new SurveyAnswer(), answer, { answerLimitReached: false });
  }

  getUnixStartTime(): number | null {
    return unixSeconds(this.startTime);
  }

  /**
   * Cut to whole seconds, while the start keeps its fraction: 10.9 seconds give 10 here and 10.9
   * there.
   */
  getUnixEndTime(): number | null {
    return this.endTime && Math.floor(this.endTime.getTime() / 1000);
  }
}

export class SurveyQuestion {
  id = 0;
  name = '';
  type = SurveyAnswerType.Text;
  answers: SurveyAnswer[] = [];
  /** as first read */
  initialAnswerLimit: number | null = null;
  created: Date | null = null;
  modified: Date | null = null;
  readonly = false;
  readonly answerLimitChange = new Subject<number | '' | null>();

  private limit: number | '' | null = 1;

  /**
   * The limit is copied directly and not through its setter, so it is neither checked again nor
   * announced. The list of answers is shared with the original, readonly starts as false, and the
   * copy has its own answerLimitChange, which subscribers of the original do not hear.
   */
  static clone(question: SurveyQuestion): SurveyQuestion {
    const { id, name, type, answers, created, modified, limit, initialAnswerLimit } = question;
    return Object.assign(new SurveyQuestion(), {
      id,
      name,
      type,
      answers,
      created,
      modified,
      limit,
      initialAnswerLimit,
    });
  }

  /** How many answers a participant may choose: null for any number, the empty text for an invalid entry. */
  get answerLimit(): number | '' | null {
    return this.limit;
  }

  /**
   * The cap uses the number of answers at this moment; a later change to the answers does not
   * adjust the limit until it is assigned again.
   */
  set answerLimit(entered: number | string | null) {
    this.limit = answerLimitFor(entered, this.answers.length);
    this.answerLimitChange.next(this.limit);
  }

  deserialize(json: Loose<PollQuestionJson>): this {
    if (!json) return this;
    this.id = integerOr(json.id, 0);
    this.name = displayText(text(json.name));
    this.type = json.type;
    // A sent 0 becomes null, which stands for any number of answers.
    this.initialAnswerLimit = integerOr(json.answer_limit, null);
    // Goes through the setter, so reading a record also announces the limit.
    this.answerLimit = this.initialAnswerLimit;
    this.created = time(json.created);
    this.modified = time(json.modified);
    return this;
  }
}

/**
 * With three answers "5" becomes 3, but with one answer or none it stays 5. The number 0 and an
 * empty entry give null, while "0", "-1" and "2.5" are invalid and give the empty text.
 */
function answerLimitFor(entered: number | string | null, answers: number): number | '' | null {
  if (!entered) return null;
  const digits = String(entered);
  if (!/^[0-9]+$/.test(digits) || Number(digits) < 1) return '';
  return answers > 1 ? Math.min(Number(digits), answers) : Number(digits);
}

/** A survey's header. */
export class SurveyDetails extends modelOf<PollJson>()({
  id: integer,
  companyId: integer,
  creatorId: integer,
  // Without a sent creator this is an empty user with id 0, as User.deserialize returns the user
  // itself even then.
  creator: (sent): User | null => new User().deserialize(sent),
  name: displayed,
  description: displayed,
  type: asSent<unknown>,
  hiddenResults: flag,
  startTime: timeOrNone,
  endTime: timeOrNone,
  createdTime: ['created', time],
  modifiedTime: ['modified', time],
  /** none: still a draft */
  publishedAt: timeOrNone,
  /** unix seconds */
  participatedAt: integerOrNone,
  participantsCount: integerOrZero,
  participants: (sent) => listOf(User, sent),
  invitedUsers: (sent) => listOf(User, sent),
  isWatching: ['is_watched', flag],
}) {
  privacyType = PollPrivacyType.Open;
  membersCount = 0;
  follows = false;

  /** A survey without a start time has always been open. */
  get hasStarted(): boolean {
    return Date.now() > (this.startTime?.getTime() ?? 0);
  }

  get hasEnded(): boolean {
    return this.endTime !== null && Date.now() > this.endTime.getTime();
  }

  /**
   * The order decides: an unpublished survey is a draft even when its end has passed, and the end
   * is looked at before the start.
   */
  get status(): SurveyStatus {
    if (!this.publishedAt) return 'draft';
    if (this.hasEnded) return 'finished';
    return this.hasStarted ? 'active' : 'notStarted';
  }

  get pendingCount(): number {
    return this.membersCount - this.participantsCount;
  }

  /**
   * The base class must read first, because the fallbacks below use the hiddenResults and
   * invitedUsers that it fills.
   */
  override deserialize(json: Loose<PollJson>): this {
    if (!json) return this;
    super.deserialize(json);
    this.privacyType = json.privacy_type || this.getPrivacyTypeByHiddenResults(this.hiddenResults);
    // A sent count of 0 stands; the length of the list counts only when no readable number came.
    this.membersCount = integer(json.invited_users_count) ?? this.invitedUsers.length;
    this.follows = true;
    return this;
  }

  getUnixStartTime(): number | null {
    return unixSeconds(this.startTime);
  }

  getUnixEndTime(): number | null {
    return unixSeconds(this.endTime);
  }

  getPrivacyTypeByHiddenResults(hiddenResults: boolean): PollPrivacyType {
    return hiddenResults ? PollPrivacyType.Hidden : PollPrivacyType.Open;
  }

  /**
   * Every privacy type other than Open counts as hidden, so turning the result back into a type
   * may lose the exact one.
   */
  privacyTypeToHiddenResults(): boolean {
    return this.privacyType !== PollPrivacyType.Open;
  }
}

export class Survey {
  id: number | null = null;
  details = new SurveyDetails();
  questions: SurveyQuestion[] = [];

  deserialize(json: Loose<PollJson>): this {
    if (!json) return this;
    // A missing id, or a sent 0, keeps the id that the survey already has.
    this.id = integerOr(json.id, this.id);
    // Replaced and not refilled, so a reference to the earlier details does not follow a new
    // reading.
    this.details = new SurveyDetails().deserialize(json);
    this.questions = listOf(SurveyQuestion, json.questions);
    return this;
  }
}
