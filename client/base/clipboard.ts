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
