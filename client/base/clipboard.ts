/** True when the text or item was copied. Never fails. */
export async function writeToClipboard(data: ClipboardItem | string): Promise<boolean> {
  try {
    if (!navigator.clipboard) return await copyWithTextareaFallback(data);
    if (typeof data === 'string') await navigator.clipboard.writeText(data);
    else if (data instanceof ClipboardItem) await navigator.clipboard.write([data]);
    else return false;
    return true;
  } catch {
    return false;
  }
}

/** A text in its forms, by their media types. WebKit copies a form that comes late only if its promise came in time. */
export function clipboardItem(forms: Record<string, string | Promise<string>>): ClipboardItem {
  const blobs = Object.entries(forms).map(([type, form]) => [
    type,
    Promise.resolve(form).then((text) => new Blob([text], { type })),
  ]);
  return new ClipboardItem(Object.fromEntries(blobs) as Record<string, Promise<Blob>>);
}

/** The files that are meant by a paste. Office programs put a picture of copied cells or words beside them. */
export function pastedFiles({ clipboardData: copied }: ClipboardEvent): File[] {
  const files = [...(copied?.files ?? [])];
  const page = new DOMParser().parseFromString(copied?.getData('text/html') ?? '', 'text/html');
  return page.body.textContent.trim() ? files.filter(({ type }) => !type.startsWith('image/')) : files;
}

/** For pages without the clipboard interface, such as those served without encryption. */
export async function copyWithTextareaFallback(data: ClipboardItem | string): Promise<boolean> {
  const area = document.createElement('textarea');
  try {
    const text = typeof data === 'string' ? data : await textOf(data);
    if (text === undefined) return false;
    area.value = text;
    area.style.cssText = 'position: fixed; top: 0; left: 0; opacity: 0';
    document.body.append(area);
    area.focus();
    area.select();
    return document.execCommand('copy');
  } catch {
    return false;
  } finally {
    area.remove();
  }
}

async function textOf(item: ClipboardItem): Promise<string | undefined> {
  const type = item.types.find((name) => name.startsWith('text/'));
  const text = type && (await (await item.getType(type)).text());
  return text || undefined;
}
