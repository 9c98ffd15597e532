/*
 * Holds one entry of the terms of use and fills it from the server's JSON, with plain defaults for
 * its simple fields.
 */
import { flag, integerOr, text, type Json } from '@core/models/reading';

/** Terms of use, with what the user allowed if they were asked before. */
export class TermsEntry {
  id = 0;
  description = '';
  text = '';
  required = false;
  acceptance?: { accepted: boolean; allowContact: boolean; allowThirdparty: boolean };

  deserialize(json: Json): this {
    this.id = integerOr(json.id, 0);
    this.description = text(json.description);
    this.text = text(json.text);
    this.required = flag(json.required);
    // `acceptance` stays undefined if the user was never asked, which differs from having refused:
    // then `accepted` is false.
    if (json.acceptance) {
      const { accepted, contact, thirdparty } = json.acceptance;
      this.acceptance = {
        accepted: flag(accepted),
        allowContact: flag(contact),
        allowThirdparty: flag(thirdparty),
      };
    }
    return this;
  }
}
