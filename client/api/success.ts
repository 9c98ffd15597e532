import type { Json } from '@core/models/reading';
import { ApiError } from '@core/request/api-error';

/** Reads an answer that tells by one member whether the thing was done: true, anything else is a failure. */
export const holds = (member: unknown): true => {
  if (!member) throw new ApiError();
  return true;
};

export const success = (payload: Json): true => holds(payload.success);

/** For answers that say no more than "OK"; some add that nothing was done after all. */
export const done = (payload: Json): true => holds(payload?.success !== false);
