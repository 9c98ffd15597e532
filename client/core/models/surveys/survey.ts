import { SurveyAnswerType, PollPrivacyType } from '@base/protocol/states';
import type { PollAnswerJson, PollJson, PollQuestionJson } from '@base/protocol/surveys';
import { displayText } from '@base/text/display-text';
import { Subject } from 'rxjs';
import {
  flag,
  integer,
  integerOr,
  listOf,
  text,
  time,
  timeOrNone,
  unixSeconds,
  type Loose,
} from '../reading';
import { User } from '../people/user';
export { SurveyAnswerType, PollPrivacyType } from '@base/protocol/states';

export type SurveyStatus = 'draft' | 'notStarted' | 'active' | 'finished';

/** One answer that a question offers. */
export class SurveyAnswer {
  id: number | null = null;
  type = SurveyAnswerType.Text;
  answerText = '';
  allday = false;
  startTime: Date | null = null;
  endTime: Date | null = null;
  answerCount: number | null = null;
  /** how many participants may choose this answer */
  answerLimit: number | null = null;
  answerLimitReached = false;
  created: Date | null = null;
  modified: Date | null = null;
  /** who chose it */
  users: User[] = [];
  /** by the signed-in user */
  isSelected = false;

  static clone(answer: SurveyAnswer): SurveyAnswer {
    return Object.assign(new SurveyAnswer(), answer, { answerLimitReached: false });
  }

  deserialize(json: Loose<PollAnswerJson>): this {
    if (!json) return this;
    this.id = integer(json.id);
    this.type = json.type;
    this.answerText = displayText(text(json.answer_text));
    this.allday = flag(json.allday);
    this.startTime = timeOrNone(json.start_time);
    this.endTime = timeOrNone(json.end_time);
    this.answerCount = integerOr(json.answer_count, null);
    this.answerLimit = integerOr(json.answer_limit, null);
    this.answerLimitReached = flag(json.answer_limit_reached);
    this.created = time(json.created);
    this.modified = time(json.modified);
    this.users = listOf(User, json.users);
    this.isSelected = flag(json.is_selected);
    return this;
  }

  getUnixStartTime(): number | null {
    return unixSeconds(this.startTime);
  }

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

  set answerLimit(entered: number | string | null) {
    this.limit = answerLimitFor(entered, this.answers.length);
    this.answerLimitChange.next(this.limit);
  }

  deserialize(json: Loose<PollQuestionJson>): this {
    if (!json) return this;
    this.id = integerOr(json.id, 0);
    this.name = displayText(text(json.name));
    this.type = json.type;
    this.initialAnswerLimit = integerOr(json.answer_limit, null);
    this.answerLimit = this.initialAnswerLimit;
    this.created = time(json.created);
    this.modified = time(json.modified);
    return this;
  }
}

function answerLimitFor(entered: number | string | null, answers: number): number | '' | null {
  if (!entered) return null;
  const digits = String(entered);
  if (!/^[0-9]+$/.test(digits) || Number(digits) < 1) return '';
  return answers > 1 ? Math.min(Number(digits), answers) : Number(digits);
}

/** A survey's header. */
export class SurveyDetails {
  id: number | null = null;
  companyId: number | null = null;
  creatorId: number | null = null;
  creator: User | null = null;
  name = '';
  description = '';
  type: unknown;
  hiddenResults = false;
  privacyType = PollPrivacyType.Open;
  startTime: Date | null = null;
  endTime: Date | null = null;
  createdTime: Date | null = null;
  modifiedTime: Date | null = null;
  /** none: still a draft */
  publishedAt: Date | null = null;
  /** unix seconds */
  participatedAt: number | null = null;
  membersCount = 0;
  participantsCount = 0;
  participants: User[] = [];
  invitedUsers: User[] = [];
  follows = false;
  isWatching = false;

  /** A survey without a start time has always been open. */
  get hasStarted(): boolean {
    return Date.now() > (this.startTime?.getTime() ?? 0);
  }

  get hasEnded(): boolean {
    return this.endTime !== null && Date.now() > this.endTime.getTime();
  }

  get status(): SurveyStatus {
    if (!this.publishedAt) return 'draft';
    if (this.hasEnded) return 'finished';
    return this.hasStarted ? 'active' : 'notStarted';
  }

  get pendingCount(): number {
    return this.membersCount - this.participantsCount;
  }

  deserialize(json: Loose<PollJson>): this {
    if (!json) return this;
    this.id = integer(json.id);
    this.companyId = integer(json.company_id);
    this.creatorId = integer(json.creator_id);
    this.creator = new User().deserialize(json.creator);
    this.name = displayText(text(json.name));
    this.description = displayText(text(json.description));
    this.type = json.type;
    this.hiddenResults = flag(json.hidden_results);
    this.privacyType = json.privacy_type || this.getPrivacyTypeByHiddenResults(this.hiddenResults);
    this.startTime = timeOrNone(json.start_time);
    this.endTime = timeOrNone(json.end_time);
    this.createdTime = time(json.created);
    this.modifiedTime = time(json.modified);
    this.publishedAt = timeOrNone(json.published_at);
    this.participatedAt = integerOr(json.participated_at, null);
    this.participants = listOf(User, json.participants);
    this.invitedUsers = listOf(User, json.invited_users);
    this.membersCount = integer(json.invited_users_count) ?? this.invitedUsers.length;
    this.participantsCount = integerOr(json.participants_count, 0);
    this.follows = true;
    this.isWatching = flag(json.is_watched);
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
    this.id = integerOr(json.id, this.id);
    this.details = new SurveyDetails().deserialize(json);
    this.questions = listOf(SurveyQuestion, json.questions);
    return this;
  }
}
