/*
 * Types, pastes and clicks its way through the message composer, and checks that text ends up in
 * the right chat, in the right form and only once. Most steps use `page.keyboard`, which writes to
 * whatever has focus, so the tests also prove that focus returns to the field without a click on
 * it. `openChat` waits for that focus before a test goes on typing. `field` then shows the draft
 * and `bubbles` what was sent.
 */
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { expect, test } from '../support/fixtures';
import { holdCode } from '../support/late-code';
import { bubble, choose, write } from '../support/messages';
import { signIn } from '../support/sign-in';
import { press } from '../support/steps';
import { expectToast } from '../support/toasts';

const mara = demoAccounts[1];

const field = (page: Page) => page.getByRole('textbox', { name: 'Write to' });
/**
 * Matches part of a message and ignores case, so a count of 1 also rules out a second message that
 * merely contains the text.
 */
const bubbles = (page: Page, text: string) => page.locator('app-chat-message').filter({ hasText: text });

async function openChat(page: Page, name: string): Promise<void> {
  await page.getByRole('link', { name }).first().click();
  // Waiting for the name in the label, not just for any field, makes sure the composer of the
  // previous chat is gone. The `\W*` lets signs stand before the name, as in "Write to #canteen".
  await expect(page.getByRole('textbox', { name: new RegExp(`^Write to \\W*${name}`) })).toBeFocused();
}

async function writeLines(page: Page, ...lines: string[]): Promise<void> {
  for (const [index, line] of lines.entries()) {
    // Enter alone would send the message, so lines are parted with Shift+Enter. The first line has
    // index 0 and gets no break before it; an empty line just gives two breaks in a row.
    if (index) await page.keyboard.press('Shift+Enter');
    await page.keyboard.type(line);
  }
}

test('formatting, code and quotes arrive as written, and markup of others is shown, never run', async ({
  page,
  otherPage: other,
}) => {
  test.slow();
  const alarms: string[] = [];
  for (const reader of [page, other])
    reader.on('dialog', (dialog) => {
      alarms.push(dialog.message());
      void dialog.dismiss();
    });
  await Promise.all([signIn(page), signIn(other, mara)]);
  await openChat(page, 'Mara Lindqvist');
  await openChat(other, 'Lene Marwick');

  const bold = page.getByRole('button', { name: 'Bold' });
  await page.getByRole('button', { name: 'Formatting' }).click();
  await bold.click();
  await page.keyboard.type('Keys!');
  await expect(bold).toHaveAttribute('aria-pressed', 'true');
  await page.keyboard.press('Enter');
  // Bold ends with the message that was sent. If it stayed on, the next one would begin in bold
  // and its only bold words would not be "spare keys".
  await expect(bold).toHaveAttribute('aria-pressed', 'false');
  await page.keyboard.type('Who brings the ');
  await bold.click();
  await page.keyboard.type('spare keys');
  await page.keyboard.press('Control+b');
  await expect(bold).toHaveAttribute('aria-pressed', 'false');
  await page.keyboard.type('? 👍');
  await page.keyboard.press('Enter');
  const question = bubbles(other, 'Who brings the spare keys?');
  await expect(question.locator('strong')).toHaveText('spare keys');
  // `complete` is also true for a picture that failed to load, so the width is checked as well: it
  // is 0 for a broken one.
  await expect(question.getByRole('img', { name: '👍' })).toHaveJSProperty('complete', true);
  expect(
    await question.getByRole('img', { name: '👍' }).evaluate((image: HTMLImageElement) => image.naturalWidth),
  ).toBeGreaterThan(0);

  await question.hover();
  await question.getByRole('button', { name: 'Message menu' }).click();
  await other.getByText('Answer', { exact: true }).click();
  const attack = '<img src=x onerror=alert(1)>';
  // The same markup goes in three ways: within bold text, within a code block and as a bare line.
  // The empty string keeps a blank line inside the code, which is why the `pre` must read as the
  // tag, two line breaks, `<b>` and one more break.
  await writeLines(other, `**${attack}**`, '```html', attack, '', '<b>', '```', '<script>alert(2)</script>');
  await other.keyboard.press('Enter');
  const answer = bubbles(page, '<script>alert(2)</script>');
  await expect(answer.locator('app-chat-answer-preview')).toContainText('Who brings the spare keys?');
  const text = answer.locator('.message-text').last();
  await expect(text.locator('strong')).toHaveText(attack);
  expect(await text.locator('pre').textContent()).toBe(`${attack}\n\n<b>\n`);
  // Highlighting wraps parts of the code in elements of its own, so the tag name has to come out
  // as the text "img" inside one of them, and still no real `img` may be made.
  await expect(text.locator('pre .hljs-name').first()).toHaveText('img');
  await expect(text.locator('img, script')).toHaveCount(0);
  expect(alarms).toEqual([]);
});

test('what is written stays with its chat over a reload, and goes out once', async ({ page }) => {
  test.slow();
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  await page.keyboard.type('for Mara');
  await openChat(page, 'control-room');
  // The asterisks are typed as markup and are gone in the sent message, which reads "for the
  // room".
  await page.keyboard.type('for the *room*');
  await openChat(page, 'Mara Lindqvist');
  await expect(field(page)).toHaveText('for Mara');
  await page.keyboard.type(' only');
  await page.reload();
  await expect(field(page)).toHaveText('for Mara only');

  await openChat(page, 'control-room');
  await page.keyboard.press('Enter');
  // The second Enter meets a field that was just sent. It must neither send the text again nor
  // leave an empty message between the two, which the check of the last two texts would show.
  await page.keyboard.press('Enter');
  await page.keyboard.type('and more');
  await page.keyboard.press('Enter');
  await expect(bubbles(page, 'and more')).toHaveCount(1);
  await expect(bubbles(page, 'for the room')).toHaveCount(1);
  await expect(field(page)).toHaveText('');
  const texts = await page.locator('app-chat-message .message-text').allInnerTexts();
  expect(texts.slice(-2).map((text) => text.trim())).toEqual(['for the room', 'and more']);

  // After a reload, a draft that had not been cleared would be back in the field, and a message
  // kept for sending could go out a second time.
  await page.reload();
  await expect(bubbles(page, 'and more')).toHaveCount(1);
  await expect(bubbles(page, 'for the room')).toHaveCount(1);
  await expect(field(page)).toHaveText('');
});

test('what a draft answers stays with it, also over a reload', async ({ page }) => {
  await signIn(page);
  await openChat(page, 'canteen');
  await write(page, 'Soup or salad?');
  await write(page, 'Or both?');
  const quote = page.locator('app-chat-input app-chat-answer-preview');
  // Each question is paired with a way of coming back: the first clicks the chat that is already
  // open, the second reloads the page. `as const` keeps the pairs as tuples, so that `comeBack` is
  // typed as a function and can be called.
  for (const [question, comeBack] of [
    ['Soup or salad?', () => openChat(page, 'canteen')],
    ['Or both?', () => page.reload()],
  ] as const) {
    await choose(bubble(page, question), 'Answer');
    await expect(quote).toContainText(question);
    await openChat(page, 'control-room');
    await expect(field(page)).toBeFocused();
    // The quote belongs to the canteen's draft and must not follow the reader into another chat.
    await expect(quote).toHaveCount(0);
    await openChat(page, 'canteen');
    await comeBack();
    await expect(quote).toContainText(question);
    await write(page, 'Yes, that one');
    await expect(bubble(page, 'Yes, that one').locator('app-chat-answer-preview')).toContainText(question);
    await expect(quote).toHaveCount(0);
  }
  await choose(bubble(page, 'Or both?'), 'Answer');
  await quote.getByRole('button', { name: 'Close' }).press('Enter');
  await expect(field(page)).toBeFocused();
});

test('another window shows the same draft until it was sent', async ({ page, server }) => {
  await signIn(page, { ...demoAccounts[0], stays: true });
  // A page of the same context shares cookies and storage with the first, so it needs no sign-in
  // of its own.
  const other = await page.context().newPage();
  await other.goto(server.url);
  for (const one of [page, other]) await openChat(one, 'canteen');
  await field(page).fill('Soup');
  await expect(field(other)).toHaveText('Soup');
  // Sent from the window that did not write it. The draft has to vanish in the first window too,
  // or it could be sent from there again.
  await field(other).press('Enter');
  await expect(bubbles(page, 'Soup')).toHaveCount(1);
  await expect(field(page)).toHaveText('');
});

test('whoever clicks a chat and types at once finds each letter there', async ({ page }) => {
  await signIn(page);
  // The keys are there before the page can do anything about the click.
  const clickAndType = (name: string, text: string) =>
    page
      .getByRole('link', { name })
      .first()
      .evaluate((link: HTMLElement, typed) => {
        link.click();
        document.execCommand('insertText', false, typed);
      }, text);
  await openChat(page, 'Mara Lindqvist');
  await page.keyboard.type('for Mara');
  // Clicking and inserting happen in one go inside the page, so the letters cannot wait for the
  // new composer. They must join the draft of the chat that was clicked, not that of the chat
  // being left.
  await clickAndType('control-room', 'for the');
  await page.keyboard.type(' room');
  await expect(field(page)).toHaveText('for the room');
  // Clicking the chat that is already open must keep its draft and write on at the end.
  await clickAndType('control-room', ', too');
  await expect(field(page)).toHaveText('for the room, too');
  await expect(field(page)).toBeFocused();

  // The first of the two is usually left before its composer is there.
  await clickAndType('it-help', 'for help');
  // Two chats are clicked in quick succession. "for help" has to be kept for the first even if its
  // composer never showed, and " only" has to be added to "for Mara" from before.
  await clickAndType('Mara Lindqvist', ' only');
  await expect(field(page)).toHaveText('for Mara only');
  await openChat(page, 'it-help');
  await expect(field(page)).toHaveText('for help');
});

test.describe('with the clipboard', () => {
  test.use({ permissions: ['clipboard-read', 'clipboard-write'] });

  test('whoever types or pastes after a click goes on writing where they were', async ({ page }) => {
    await signIn(page);
    await openChat(page, 'control-room');
    const picture = page.locator('app-chat-message-file img').last();
    const message = bubbles(page, 'West: 198 points');
    await expect(picture).toBeVisible();
    // The caret is put between the brackets as a marker. Text written after an act must land
    // before the closing one; a caret that jumped to the end would write behind it, and one that
    // jumped to the start before the opening one.
    await page.keyboard.type('()');
    await page.keyboard.press('ArrowLeft');
    const acts: Record<string, () => Promise<void>> = {
      message: () => message.click(),
      selection: () => message.locator('.message-text').dblclick({ position: { x: 5, y: 5 } }),
      menu: async () => {
        await choose(message, 'Copy text');
        await expectToast(page, 'Text was copied to clipboard');
      },
      picture: async () => {
        await picture.click();
        await expect(page.getByRole('dialog')).toBeVisible();
        // The dialog has to be gone before typing goes on, since the keys would otherwise go to it
        // and not to the field.
        await page.keyboard.press('Escape');
        await expect(page.getByRole('dialog')).toHaveCount(0);
      },
      button: () => page.getByRole('button', { name: 'Formatting' }).focus(),
    };
    let written = '';
    for (const [name, act] of Object.entries(acts)) {
      await act();
      await page.keyboard.type(`after a ${name} `);
      written += `after a ${name} `;
      // The acts run in the order they are listed and the text adds up: "(after a message )" is
      // followed by "(after a message after a selection )", and so on. A letter lost or misplaced
      // in one act thus fails there.
      await expect(field(page)).toHaveText(`(${written})`);
    }

    const word = message.locator('.message-text');
    // A double click near the corner selects the first word, "West". Copying must take this
    // selection from the message, while pasting must go to the field, at the old place before the
    // closing bracket.
    await word.dblclick({ position: { x: 5, y: 5 } });
    await page.keyboard.press('Control+c');
    await page.keyboard.press('Control+v');
    await expect(field(page)).toHaveText(`(${written}West)`);
    await page.evaluate(async () => {
      const canvas = new OffscreenCanvas(40, 30);
      canvas.getContext('2d')!.fillRect(0, 0, 40, 30);
      // The picture is drawn in the page, so no file is needed. `convertToBlob` returns a promise,
      // which `ClipboardItem` accepts as it is.
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })]);
    });
    await message.click();
    await page.keyboard.press('Control+v');
    await expect(page.getByRole('dialog').getByRole('img').first()).toBeVisible();
  });
});

test('Enter and a space after a click send no half message, and scroll', async ({ page }) => {
  await signIn(page);
  await openChat(page, 'control-room');
  const message = bubbles(page, 'West: 198 points');
  const surface = page.getByRole('region', { name: 'Messages' });
  await field(page).pressSequentially('Tomorrow I will');
  // None of these clicks may leave Enter sending the unfinished text: two are on buttons, one on a
  // message and one on the bare edge of the list.
  for (const click of [
    () => press(page, 'Chat information'),
    () => press(page, 'Mark as favorite'),
    () => message.click(),
    () => surface.click({ position: { x: 12, y: 12 } }),
  ]) {
    await click();
    await page.keyboard.press('Enter');
  }
  // The newest message is at zero.
  await surface.evaluate((list) => (list.scrollTop = -300));
  await page.keyboard.press('Space');
  await expect.poll(() => surface.evaluate((list) => list.scrollTop)).toBeGreaterThan(-300);
  await expect(field(page)).toHaveText('Tomorrow I will');
  await expect(bubbles(page, 'Tomorrow I will')).toHaveCount(0);
});

test('a word that is still being composed is part of the text', async ({ page }) => {
  await signIn(page);
  await openChat(page, 'canteen');
  await openChat(page, 'Mara Lindqvist');
  const keyboard = await page.context().newCDPSession(page);
  const compose = async (word: string) => {
    // Plays an input method that hands over a growing word: "G", "Gr", "Gre" and so on, each
    // replacing the one before. It never confirms the word, so the editor has to count the
    // unfinished text as written. The session speaks the protocol of Chromium and works in no
    // other browser.
    for (let end = 1; end <= word.length; end++) {
      const text = word.slice(0, end);
      await keyboard.send('Input.imeSetComposition', { text, selectionStart: end, selectionEnd: end });
    }
  };
  // The placeholder is drawn by a pseudo-element and not found as text, so its computed `content`
  // is read. It reads "none" once a word is being composed.
  const placeholder = () => field(page).evaluate((editor) => getComputedStyle(editor, '::before').content);
  const send = page.getByRole('button', { name: 'Send', exact: true });
  expect(await placeholder()).toContain('Write to');
  await compose('Great');
  expect(await placeholder()).toBe('none');
  await expect(send).toHaveClass(/active/);

  await choose(page.locator('app-chat-message').last(), 'Answer');
  await expect(field(page)).toBeFocused();
  // Each step here cuts a composition short: choosing a message to answer, picking an emoji, going
  // back, sending. The pieces must still add up to "Great idea😉 so far", with nothing lost or
  // doubled.
  await compose(' idea');
  await page.getByRole('button', { name: 'Emojis' }).click();
  await page.getByRole('option', { name: 'winking face', exact: true }).click();
  await compose(' so');
  await expect(field(page)).toHaveText('Great idea😉 so');

  await page.goBack();
  await expect(page.getByRole('textbox', { name: 'canteen' })).toHaveText('');
  // "Soup" is left unconfirmed when the page goes forward, and must be the canteen's draft when
  // that chat is opened again.
  await compose('Soup');
  await page.goForward();
  await expect(page.getByRole('textbox', { name: 'Mara Lindqvist' })).toHaveText('Great idea😉 so');
  await compose(' far');
  await send.click();
  await expect(bubble(page, 'so far')).toContainText('Great idea');
  await expect(field(page)).toHaveText('');
  await openChat(page, 'canteen');
  await expect(field(page)).toHaveText('Soup');

  // The keyboard does not hear of what takes its word away.
  for (const [word, chat] of [
    ['Salad', 'canteen'],
    ['Bread', 'control-room'],
  ]) {
    // The first round stays in the canteen, where the deletion also takes the "Soup" left there;
    // the second goes to another chat. In both, the next text must start afresh without the
    // deleted word.
    await compose(word);
    await page.keyboard.press('Control+a');
    await page.keyboard.press('Delete');
    await openChat(page, chat);
    await page.keyboard.type(`No ${word}`);
    await page.keyboard.press('Enter');
    await expect(bubble(page, `No ${word}`)).toBeVisible();
  }
});

test('what is pasted keeps its meaning: indentation, addresses, rows and cells, numbers of lists, bold words', async ({
  page,
}) => {
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  const paste = async (html: string, plain = '') => {
    await field(page).fill('');
    await field(page).evaluate(
      (editor, forms) => {
        const clipboardData = new DataTransfer();
        for (const [type, form] of Object.entries(forms)) clipboardData.setData(type, form);
        // Spreadsheets add a picture of the cells.
        clipboardData.items.add(new File(['cells'], 'image.png', { type: 'image/png' }));
        // A paste event made by script inserts nothing by itself, so whatever appears in the field
        // was put there by the page's own handling.
        editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
      },
      { 'text/html': html, 'text/plain': plain },
    );
    // Each paragraph of the editor is one line, so the result is a list of lines.
    return field(page).locator('p').allTextContents();
  };
  const lines = '<div><span>if  a:</span></div><div><span>    </span><span>b</span></div><div>\tc</div>';
  // The style says that white space counts, so the double space, the tab and the indentation stay,
  // even though the four spaces sit in a `span` of their own.
  expect(await paste(`<div style="color: red; white-space: pre;">${lines}</div>`)).toEqual([
    'if  a:',
    '    b',
    '\tc',
  ]);

  // As Firefox copies lines of a message, and a paragraph that is broken only in the source of its page.
  expect(await paste('one\n<br>  <b>two</b>', 'one\n\n  two')).toEqual(['one', '', '  two']);
  // Here the line break in the HTML is mere wrapping: the plain text has a space in its place, so
  // "one two" stays one line and only the `<br>` starts a new one.
  expect(await paste('one\n<b>two</b><br>three', 'one two\nthree')).toEqual(['one two', 'three']);

  const rows = [
    ['Part', 'Size', ''],
    ['Screw', '', '3*4*5'],
  ];
  // The line breaks between cells and rows are white space of the source and must not turn up in
  // the text. The empty cells must, or later columns would move to the left.
  const cells = rows.map((row) => `<tr>${row.map((cell) => `<td>${cell}</td>`).join('\n')}</tr>`).join('\n');
  const address = 'https://norrvik.example/plans?day=2';
  const link = (title: string) => `<a href="${address}">${title}</a>`;
  // A link that is all there is gives its address, while one within a sentence gives its title, so
  // that the sentence still reads well.
  expect(await paste(`<p>${link('Plans')}</p>`)).toEqual([address]);
  expect(await paste(`<p>See ${link('our plans')}</p>`)).toEqual(['See our plans']);

  const list =
    '<ol start="3">\n<li>\n<p>Open it</p></li>\n<li>Repeat <b>step 3</b></li></ol><ul><li>a</li><li>b</li></ul>';
  // Numbering goes on from `start`, so the items become 3 and 4, and the paragraph inside the
  // first adds no line of its own.
  expect(await paste(list)).toEqual(['3. Open it', '4. Repeat step 3', '- a', '- b']);
  // The style contains "font-weight:normal" only as the tail of another property's name, so the
  // word has to stay bold.
  await paste("<p>See you <b style='mso-bidi-font-weight:normal'>today</b></p>");
  await expect(field(page).locator('strong')).toHaveText('today');

  // A tab stands between cells: the first row ends with one because its last cell is empty, and
  // the second has two in a row around its empty cell. The asterisks in "3*4*5" must also survive
  // sending and not turn into emphasis.
  expect(await paste(`<table>\n<tbody>${cells}</tbody></table>`)).toEqual(['Part\tSize\t', 'Screw\t\t3*4*5']);
  await page.keyboard.press('Enter');
  await expect(page.locator('app-chat-message').last()).toContainText('3*4*5');
});

test('Enter right after a picture was pasted sends no text without it', async ({ page }) => {
  await signIn(page);
  await openChat(page, 'Mara Lindqvist');
  await field(page).click();
  // Code has to be held back before the paste. The poll further down then makes sure that
  // something is really waiting, so that the text and Enter fall into the gap before the picture's
  // dialog is there.
  const release = await holdCode(page);
  await field(page).evaluate((editor) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['seats'], 'plan.png', { type: 'image/png' }));
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await expect.poll(() => release.held).toBeGreaterThan(0);
  await page.keyboard.type('Look at this');
  await page.keyboard.press('Enter');
  release();
  const caption = page.getByRole('textbox', { name: 'Description for plan.png' });
  // What was typed during the wait becomes the caption of the picture, and Enter must not have
  // sent it as a message of its own.
  await expect(caption).toHaveText('Look at this');
  await expect(bubble(page, 'Look at this')).toHaveCount(0);
});
