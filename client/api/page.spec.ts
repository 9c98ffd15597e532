/*
 * Checks that `allPages` stops with an error after 200 full pages of 1000.
 */
import { ApiError } from '@core/request/api-error';
import { of } from 'rxjs';
import { expect, it } from 'vitest';
import { allPages } from './page';

it('gives up a list that never ends', async () => {
  const full = () => of({ items: [], received: 1000 });
  expect(await allPages(full)).toBeInstanceOf(ApiError);
});
