import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import {
  type InterpolationParameters,
  TranslateDefaultParser,
  TranslateLoader,
  TranslateService,
  TranslateStore,
  type TranslationObject,
} from '@ngx-translate/core';
import { type Observable, retry, timer } from 'rxjs';
import { startAssetUrl } from '../environment/asset-url';

export enum Language {
  EN = 'en',
  DE = 'de',
  AR = 'ar',
}

/** The language of a client whose user has not chosen one. */
export function defaultLanguage(browserLang = TranslateService.getBrowserLang() ?? ''): Language {
  return [Language.EN, Language.DE].find((code) => browserLang.includes(code)) ?? Language.EN;
}

/** Tries until it has the texts. The version in the address keeps a new client from showing those of an old one. */
@Injectable()
export class TextLoader extends TranslateLoader {
  private readonly http = inject(HttpClient);

  override getTranslation(language: string): Observable<TranslationObject> {
    return this.http
      .get<TranslationObject>(startAssetUrl(`i18n/${language}.json`))
      .pipe(retry({ delay: (_error, failures) => timer(Math.min(failures * 500, 5000)) }));
  }
}

const arabicNumbers = new Intl.PluralRules('ar');
/** The places of the forms; all others take the first. */
const NOUN_FORMS: Partial<Record<Intl.LDMLPluralRule, number>> = { few: 1, many: 2 };

/** A place for a value, or several with nothing but a space between them, as for a first and a last name. */
const PLACES = /\{\{[^{}]*\}\}(?: \{\{[^{}|]*\}\})*/g;
const ARABIC = /\p{Script=Arabic}/u;
const LATIN = /\p{Script=Latin}/u;

/**
 * A noun follows the number before it: "{{vote|votes}}" is "vote" with a `count` of 1. Arabic has three forms:
 * "{{صوت|أصوات|صوتًا}}" is "أصوات" with 3, "صوتًا" with 11.
 *
 * A name or file in the other writing direction is set apart, or its digits and signs would change places.
 */
@Injectable()
export class TextParser extends TranslateDefaultParser {
  protected override interpolateString(text: string, params?: InterpolationParameters): string {
    if (!params) return text;
    const foreign = ARABIC.test(text) ? LATIN : ARABIC;
    return text.replace(PLACES, (places) => {
      const value = super.interpolateString(places, params);
      // Behind an address, the mark would become a part of it.
      return foreign.test(value) && !value.includes('://') ? `\u2068${value}\u2069` : value;
    });
  }

  protected override getInterpolationReplacement(
    params: InterpolationParameters,
    key: string,
  ): string | undefined {
    const forms = key.split('|');
    if (forms.length === 1) return super.getInterpolationReplacement(params, key);
    const count = Number(params['count']);
    if (forms.length === 2) return forms[count === 1 ? 0 : 1];
    return forms[NOUN_FORMS[arabicNumbers.select(count)] ?? 0];
  }
}

/**
 * Many components take a key or a finished text, such as a name that a member chose. The library would look up
 * "valueOf" among the methods that every object inherits, and call what it finds.
 */
@Injectable()
export class TextStore extends TranslateStore {
  override getTranslation(key: string): string | undefined {
    const text: unknown = super.getTranslation(key);
    return typeof text === 'string' ? text : undefined;
  }
}
