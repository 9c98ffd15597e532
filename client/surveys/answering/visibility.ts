import { PollPrivacyType, type SurveyAnswer, type SurveyDetails } from '@core/models/surveys/survey';

/** What a user is shown of a survey's votes. */
export function visibilityOf(
  { creatorId, hiddenResults, privacyType, status }: SurveyDetails,
  userId: number | undefined,
) {
  const isCreator = creatorId === userId;
  const isAnonymous = privacyType === PollPrivacyType.Anonymous;
  return {
    isCreator,
    hiddenResults: isAnonymous || (hiddenResults && !isCreator),
    showAnswerCount: (status === 'active' || status === 'finished') && (!isAnonymous || isCreator),
  };
}

/** The ids of the answers that the server knows as this user's. */
export const storedChoiceOf = (answers: readonly SurveyAnswer[], userId: number | undefined): number[] =>
  answers
    .filter(({ isSelected, users }) => isSelected || users.some(({ id }) => id === userId))
    .map(({ id }) => id!);
