import type { UserJson } from './people';
import type { PollPrivacyType, SurveyAnswerType, SurveyInviteType } from './states';

// Surveys as they travel. The server's views satisfy these records, and the client's models read them.
// Times are unix seconds.

export interface StoredPollJson {
  id: number;
  company_id: number;
  creator_id: number;
  name: string;
  description: string;
  privacy_type: `${PollPrivacyType}`;
  start_time: number | null;
  end_time: number | null;
  created: number;
  modified: number;
  /** None: a draft, which only its creator knows of. */
  published_at: number | null;
}

export interface PollJson extends StoredPollJson {
  creator: UserJson | undefined;
  /** Whom it invites. */
  type: `${SurveyInviteType}`;
  hidden_results: boolean;
  /** When the reader took part. */
  participated_at: number | null;
  invited_users_count: number;
  participants_count: number;
  /** The reader follows it. */
  is_watched: boolean;

  // Only with the details of one survey.
  invited_users?: UserJson[];
  participants?: UserJson[];
  questions?: readonly PollQuestionJson[];
}

export interface PollQuestionJson {
  id: number;
  name: string;
  type: `${SurveyAnswerType}`;
  /** How many answers one person may choose. */
  answer_limit: number | null;
  created: number;
  /** From other servers. */
  modified?: number;
}

export interface StoredAnswerJson {
  id: number;
  answer_text: string;
  allday: boolean;
  start_time: number | null;
  end_time: number | null;
  /** How many people may choose it. */
  answer_limit: number | null;
  created: number;
}

export interface PollAnswerJson extends StoredAnswerJson {
  type: `${SurveyAnswerType}`;
  /** How many people chose it; null where that is secret. */
  answer_count: number | null;
  answer_limit_reached: boolean;
  /** Who chose it, as far as the reader may know. */
  users: UserJson[];
  /** The reader chose it. */
  is_selected: boolean;
  /** From other servers. */
  modified?: number;
}
