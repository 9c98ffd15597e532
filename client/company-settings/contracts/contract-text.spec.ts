/*
 * Checks replacePlaceholders with a first name that holds markup, a replacement pattern and a
 * placeholder, none of which may take effect.
 */
import { NOBODY, replacePlaceholders } from './contract-text';

it('fills every placeholder once, with values that stay plain text', () => {
  const signer = { ...NOBODY, firstName: '<b>$&{{address}}', lastName: 'Berg', zip: '301', city: 'Hove' };
  const name = '&lt;b&gt;$&amp;{{address}}';
  expect(replacePlaceholders('{{first_name}} {{last_name}}|{{address}}|{{first_name}}', signer)).toBe(
    `${name} Berg<br>|<br><br>301 Hove<br>|${name}`,
  );
});
