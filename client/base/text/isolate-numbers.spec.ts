/*
 * Checks which groups of digits get a left-to-right wrapper, and which texts come back unchanged.
 */
import { isolateNumbers } from './isolate-numbers';

it('keeps phone numbers and dates together in Arabic sentences, and nothing else', () => {
  const phones = ['+49 30 1234567', '+49 (0)30 123-4567', '(030) 1234567', '0151 2345678', '2027-01-05'];
  for (const phone of phones)
    expect(isolateNumbers(`<b>اتصل</b> ${phone}، شكرًا`)).toBe(
      `<b>اتصل</b> <bdi dir="ltr">${phone}</bdi>، شكرًا`,
    );

  // None of these starts like a phone number, except the one in the href, which is skipped as part
  // of a tag.
  const others = [
    '05/01/2027 - 09/01/2027',
    '10:00 - 12:00',
    '3 - 5',
    '12 500 000',
    '<a href="/0301234567">هنا</a>',
  ];
  for (const text of [...others.map((other) => `من ${other}`), 'Call +49 30 1234567'])
    expect(isolateNumbers(text)).toBe(text);
});
