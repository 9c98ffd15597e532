/*
 * Answers the two links that are mailed about an account's address: one proves an address, the
 * other gives the account back to its former one. Any request but a POST only looks the secret up
 * and shows a page with a button; the POST makes the change through addresses.ts and flushes the
 * store before it answers. A link that no longer holds gets status 410.
 */
import type { RawRequest, RawRoute } from '../kernel/domain';
import { type Api, mailPrinter } from '../kernel/http';
import { respondWithPage, type Wording } from '../kernel/small-page';
import { openReset } from '../registration/password-reset.paths';
import { comeBack, confirmAddress, findProof, findWayBack, PROOF_PATH, WAY_BACK_PATH } from './addresses';

// Mail programs fetch links before anybody reads them, so only a press on the page's button counts.

const inEachLanguage = (text: string): Wording => ({ en: text, de: text, ar: text });
const OUTDATED = {
  en: 'This link is no longer valid',
  de: 'Dieser Link ist nicht mehr gültig',
  ar: 'لم يعد هذا الرابط صالحًا',
};

/**
 * The text is missing here, as it is the address itself and differs by request.
 */
const PROOF = {
  title: {
    en: 'Is this your e-mail address?',
    de: 'Ist das deine E-Mail-Adresse?',
    ar: 'هل هذا عنوان بريدك الإلكتروني؟',
  },
  form: { button: { en: 'Confirm address', de: 'Adresse bestätigen', ar: 'تأكيد العنوان' } },
};
const CONFIRMED = {
  title: {
    en: 'Your e-mail address is confirmed',
    de: 'Deine E-Mail-Adresse ist bestätigt',
    ar: 'تم تأكيد عنوان بريدك الإلكتروني',
  },
  leadsToLogin: true,
};
/**
 * Covers both kinds of proof, as a dead link does not tell whether it meant the present address or
 * a new one.
 */
const OUTDATED_PROOF = {
  title: OUTDATED,
  text: {
    en: 'If your address is not confirmed yet, you get a new link when you sign in. If your settings still show the former address, enter the new one there again.',
    de: 'Ist deine Adresse noch nicht bestätigt, bekommst du bei der Anmeldung einen neuen. Zeigen deine Einstellungen noch die frühere Adresse, gib die neue dort noch einmal ein.',
    ar: 'إذا لم يُؤكَّد عنوانك بعد، فستحصل على رابط جديد عند تسجيل الدخول. وإذا كانت إعداداتك لا تزال تعرض العنوان السابق، فأدخل العنوان الجديد فيها مرة أخرى.',
  },
  leadsToLogin: true,
};

const WAY_BACK = {
  title: {
    en: 'The address of your account was changed',
    de: 'Die Adresse deines Kontos wurde geändert',
    ar: 'تم تغيير عنوان حسابك',
  },
  text: {
    en: 'If you did not do it, take the account back: it gets its former address, all devices are signed out, and you choose a new password.',
    de: 'Warst du es nicht, hol dir das Konto zurück: Es bekommt die frühere Adresse, alle Geräte werden abgemeldet, und du wählst ein neues Passwort.',
    ar: 'إن لم تكن أنت من غيّره، فاستعد الحساب: يعود إليه عنوانه السابق، ويُسجَّل خروج جميع الأجهزة، ثم تختار كلمة مرور جديدة.',
  },
  form: { button: { en: 'This was not me', de: 'Das war ich nicht', ar: 'لم أكن أنا' } },
};
const OUTDATED_WAY_BACK = { title: OUTDATED, leadsToLogin: true };

async function answerProof(api: Api, { path, request, response }: RawRequest): Promise<void> {
  const secret = path.slice(PROOF_PATH.length);
  if (request.method !== 'POST') {
    const proof = findProof(api.state, secret);
    if (!proof) return respondWithPage(request, response, 410, OUTDATED_PROOF);
    return respondWithPage(request, response, 200, { ...PROOF, text: inEachLanguage(proof.email) });
  }
  // The proof is checked anew, since the address may have been taken or given up after the page
  // was shown. A second press still gets 200 while the link is valid, because the address is by
  // then the present one.
  const isProved = confirmAddress({ ...api, mail: mailPrinter(api.log) }, secret);
  await api.store.flush();
  respondWithPage(request, response, isProved ? 200 : 410, isProved ? CONFIRMED : OUTDATED_PROOF);
}

async function answerWayBack(api: Api, { path, request, response }: RawRequest): Promise<void> {
  const secret = path.slice(WAY_BACK_PATH.length);
  // Checked for a POST too, so that comeBack below finds the same record: nothing is awaited in
  // between.
  if (!findWayBack(api.state, secret)) return respondWithPage(request, response, 410, OUTDATED_WAY_BACK);
  if (request.method !== 'POST') return respondWithPage(request, response, 200, WAY_BACK);
  const user = comeBack({ ...api, mail: mailPrinter(api.log) }, secret)!;
  // Only after comeBack, so that the link carries the restored address.
  const location = openReset(api.state, user);
  await api.store.flush();
  // 303 makes the browser load the next page with GET, and no-store keeps the link, which holds a
  // token for a new password, out of caches.
  response.writeHead(303, { Location: location, 'Cache-Control': 'no-store' }).end();
}

export const addressRoutes: RawRoute[] = (['GET', 'POST'] as const).flatMap((method) => [
  { method, path: PROOF_PATH, answer: answerProof },
  { method, path: WAY_BACK_PATH, answer: answerWayBack },
]);
