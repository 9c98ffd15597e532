/*
 * Serves shared files and folders to visitors without an account. A request leads from the key in
 * the path to an active link, through the password if one is set, and on to either a small page or
 * the download. The link is looked up twice because checking a password takes time. Wrong guesses
 * are counted in the state per link and network. Folders are zipped while they are sent, with
 * `membersOf` opening one file after another.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { compare } from 'bcryptjs';
import { makeZip } from 'client-zip';
import type { RawRequest } from '../kernel/domain';
import { countWrongGuess, mustRest } from '../kernel/guesses';
import { type Api, ipAddressOf } from '../kernel/http';
import { networkOf } from '../kernel/network';
import { respondWithPage } from '../kernel/small-page';
import type { State } from '../kernel/state';
import { attachmentNamed, sendFile, stream } from '../files/download';
import type { FolderRecord } from '../files/tables';
import { mayPublish } from './access';
import type { ShareLinkRecord } from './tables';

export const PUBLIC_PATH = '/s/';
const MAX_FORM_BYTES = 4096;

const GONE = {
  title: {
    en: 'This link is no longer active',
    de: 'Dieser Link ist nicht mehr aktiv',
    ar: 'لم يعد هذا الرابط فعّالًا',
  },
  text: {
    en: 'Ask the person who sent it for a new one.',
    de: 'Bitte die Person, von der du ihn hast, um einen neuen.',
    ar: 'اطلب رابطًا جديدًا ممن أرسله إليك.',
  },
};
const PROTECTED = {
  title: { en: 'This link is protected', de: 'Dieser Link ist geschützt', ar: 'هذا الرابط محمي' },
  text: {
    en: 'You get the password from the person who sent the link.',
    de: 'Das Passwort bekommst du von der Person, die den Link geschickt hat.',
    ar: 'تحصل على كلمة المرور ممن أرسل إليك الرابط.',
  },
};
const PASSWORD_FORM = {
  label: { en: 'Password', de: 'Passwort', ar: 'كلمة المرور' },
  button: { en: 'Download', de: 'Herunterladen', ar: 'تنزيل' },
};
const WRONG_PASSWORD = {
  en: 'The password is not correct.',
  de: 'Das Passwort ist nicht richtig.',
  ar: 'كلمة المرور غير صحيحة.',
};
const TOO_MANY_GUESSES = {
  en: 'Too many wrong passwords. Please try again in a few minutes.',
  de: 'Zu viele falsche Passwörter. Bitte versuche es in ein paar Minuten erneut.',
  ar: 'كلمات مرور خاطئة كثيرة جدًا. حاول مجددًا بعد بضع دقائق.',
};

/** Anyone with the address, and the password if there is one, gets the file or a ZIP of the folder. */
export async function answerPublicLink(
  { state }: Api,
  { path, request, response }: RawRequest,
): Promise<void> {
  response.setHeader('Content-Security-Policy', "default-src 'none'; frame-ancestors 'none'");
  // The address itself grants access, so browsers must not pass it on to other sites as the
  // referrer.
  response.setHeader('Referrer-Policy', 'no-referrer');
  const key = path.slice(PUBLIC_PATH.length);
  const hash = findActiveLink(state, key)?.password_hash;
  const isPosted = request.method === 'POST';
  // For a link without a password nothing is awaited here, and the body is not read.
  const isRight = !!hash && isPosted && (await compare(await readPassword(request), hash));

  // The link may have been revoked, or got another password, while this one arrived and was checked.
  const link = findActiveLink(state, key);
  if (!link) return respondWithPage(request, response, 404, GONE);
  const visitor = `${link.id} ${networkOf(ipAddressOf(request))}`;
  // The guess was compared with the earlier hash, so it counts as right only if the link still has
  // that one.
  const error =
    hash && isPosted ? judgeGuess(state, visitor, isRight && hash === link.password_hash) : undefined;
  const isUnlocked = !hash || (isPosted && !error);
  // Answered before the counters change, so a HEAD request is neither a view nor a download.
  if (request.method === 'HEAD') return void response.writeHead(isUnlocked ? 200 : 403).end();
  // Opening an unprotected link counts as a view and a download. With a password, the GET that
  // shows the form is the view and the POST that unlocks it the download.
  state.shareLinks.update(link, {
    views: link.views + Number(!isPosted),
    downloads: link.downloads + Number(isUnlocked),
  });
  // The status is 200 when the form is first shown, 403 after a wrong password and 429 while the
  // visitor has to wait.
  if (!isUnlocked)
    return respondWithPage(request, response, error?.status ?? 200, {
      ...PROTECTED,
      form: { ...PASSWORD_FORM, error: error?.text },
    });
  // The item must exist here: `findActiveLink` has just confirmed its owner through `mayPublish`.
  if (link.file_id) await sendFile(state, state.files.get(link.file_id)!, request, response);
  else await sendFolder(state, state.folders.get(link.folder_id)!, response);
}

/** Each visitor has a count of their own, so that nobody can lock the others out. */
function judgeGuess({ shareLinkGuesses }: State, visitor: string, isRight: boolean) {
  // While a visitor has to rest, even the right password is turned down, and the attempt is not
  // counted.
  if (mustRest(shareLinkGuesses, visitor)) return { status: 429, text: TOO_MANY_GUESSES };
  if (isRight) shareLinkGuesses.delete(visitor);
  else countWrongGuess(shareLinkGuesses, visitor);
  return isRight ? undefined : { status: 403, text: WRONG_PASSWORD };
}

function findActiveLink(state: State, key: string): Readonly<ShareLinkRecord> | undefined {
  const link = state.shareLinksByKey.first(key);
  // The creator's rights are examined at every opening, so a link can stop working while its
  // status is still `active`.
  return link?.status === 'active' && mayPublish(state, link.created_by, link) ? link : undefined;
}

async function readPassword(request: IncomingMessage): Promise<string> {
  // Written as a negation so that a missing length is rejected too: it becomes NaN, for which
  // every comparison is false. Such a form counts as an empty password.
  if (!(Number(request.headers['content-length']) <= MAX_FORM_BYTES)) return '';
  return new URLSearchParams(await text(request)).get('password') ?? '';
}

async function sendFolder(
  state: State,
  folder: Readonly<FolderRecord>,
  response: ServerResponse,
): Promise<void> {
  response.writeHead(200, {
    'Content-Type': 'application/octet-stream',
    'Content-Disposition': attachmentNamed(`${folder.name}.zip`),
    'Cache-Control': 'no-store',
  });
  // The generator is kept in a variable so that it can be ended by hand after the transfer.
  const members = membersOf(state, folder, '');
  await stream(Readable.fromWeb(makeZip(members) as never), response);
  // An archive that was cancelled leaves its current file open.
  await members.return(undefined);
}

type Member = { name: string; lastModified: Date; input: AsyncIterable<Uint8Array> };

/** Encrypted files are left out: nobody outside their chat could open them. */
async function* membersOf(
  state: State,
  folder: Readonly<FolderRecord>,
  prefix: string,
): AsyncGenerator<Member> {
  // Names are compared in lower case, as some file systems do not tell `Plan.pdf` from `plan.pdf`.
  // If the second has the id 7, it is packed as `7 plan.pdf`. Files and subfolders of one folder
  // share the set.
  const taken = new Set<string>();
  const pathOf = ({ id, name }: { id: number; name: string }) => {
    // Replaces characters that would form a path or that Windows forbids, and names made of dots
    // alone: `a/b` becomes `a_b` and `..` becomes `_`, so no entry can point outside its folder.
    let safe = name.replace(/[/\\:*?"<>|]|^\.+$/g, '_');
    while (taken.has(safe.toLowerCase())) safe = `${id} ${safe}`;
    taken.add(safe.toLowerCase());
    return prefix + safe;
  };
  for (const file of state.filesBySpace.get(folder.space)) {
    if (file.folder_id !== folder.id || file.encrypted) continue;
    const content = await state.contents.open(file.id);
    if (!content) continue;
    const input = content.createReadStream();
    // The generator pauses at `yield` while the file is packed. `finally` runs when the next one
    // is asked for, or when `return` ends it early, so at most one file per download stays open.
    try {
      yield { name: pathOf(file), lastModified: new Date(file.uploaded * 1000), input };
    } finally {
      input.destroy();
    }
  }
  // Subfolders follow with their own prefix and set of names. Since entries come from files alone,
  // an empty folder does not appear in the archive.
  for (const inner of state.foldersBySpace.get(folder.space))
    if (inner.parent_id === folder.id) yield* membersOf(state, inner, `${pathOf(inner)}/`);
}
