import { ApiError } from '@core/request/api-error';
import { firstValueFrom, type Observable } from 'rxjs';

/** The answer of a server call, for work that cannot go on without it: a failure is thrown. */
export async function answerOf<T>(call: Observable<T | ApiError> | Promise<T | ApiError>): Promise<T> {
  const answer = await (call instanceof Promise ? call : firstValueFrom(call));
  if (answer instanceof ApiError) throw new Error(`The request failed: ${JSON.stringify(answer)}`);
  return answer;
}
