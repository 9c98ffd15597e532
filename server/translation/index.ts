/*
 * Translates a message by looking it up in a fixed list, for members of an organisation that has
 * the module. The demo switches the module on for every company.
 */
import { currentMemberships } from '../company/tables';
import type { Domain } from '../kernel/domain';
import { oneOf, text } from '../kernel/fields';
import { path } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { sentences } from './sentences';

const TOOL = 'translate-messages';

path('/translate/auto', { text, language: oneOf('en', 'de', 'ar') }, ({ state, user }, form) => {
  const isOffered = currentMemberships(state, user.id).some(({ company_id }) =>
    state.companies.get(company_id)?.marketplace_modules.includes(TOOL),
  );
  if (!isOffered) refuse('no_permission', 'Your organisation does not translate messages');
  // Only the whole text matches, apart from spaces around it, but in whichever of the three
  // languages it is written.
  const known = sentences.find((sentence) => Object.values(sentence).includes(form.text.trim()));
  return known ? { translation: known[form.language] } : refuse('operation_failed', 'This text is not known');
});

export const domain: Domain = {
  demo({ state }) {
    // The Set keeps the module from being listed twice.
    for (const company of state.companies.all())
      state.companies.update(company, {
        marketplace_modules: [...new Set([...company.marketplace_modules, TOOL])],
      });
  },
};
