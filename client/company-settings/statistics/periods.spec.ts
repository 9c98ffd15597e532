/*
 * Checks how weeks are numbered and offered, when a week begins and ends, and how usage buckets
 * are matched to months.
 */
import dayjs from 'dayjs';
import { periodOf, seriesOf, weeksByYear } from './periods';

const at = (day: string) => dayjs(day).toDate();

// The second and third cases mark the limit: week 3 of 2022 has its Friday on 14 January, so it
// appears on the 7th but not on the 6th.
it.each([
  ['2017-01-01', '2017-01-05', { 2016: [53], 2017: [1] }],
  ['2022-01-01', '2022-01-06', { 2022: [1, 2] }],
  ['2022-01-01', '2022-01-07 09:00', { 2022: [1, 2, 3] }],
  ['2023-01-01', '2023-01-02', { 2022: [53], 2023: [1] }],
  ['2026-12-21', '2026-12-28', { 2026: [52], 2027: [1] }],
])('offers an organisation of %s on %s its weeks', (created, today, weeks) => {
  expect(Object.fromEntries(weeksByYear(at(created), at(today)))).toEqual(weeks);
});

it('dates a week by the same rule', () => {
  const { begin, end } = periodOf(2022, 1);
  expect([begin, end]).toEqual([at('2021-12-27'), at('2022-01-02 23:59:59')]);
});

it.each([0, 2, -9])('finds the months of a server that cuts them %i hours later', (hours) => {
  const startOf = (month: number) => dayjs(new Date(2024, month)).add(hours, 'hour').unix();
  // February has no bucket, so its slot must come out as 0.
  const buckets = [0, 2].map((month) => ({
    begin: startOf(month),
    end: startOf(month + 1),
    number: month + 5,
  }));
  expect(seriesOf(periodOf(2024, 'none'), buckets).slice(0, 4)).toEqual([5, 0, 7, 0]);
});
