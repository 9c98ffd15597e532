interface Selected {
  anchor: [Node, number];
  focus: [Node, number];
}

/** Changes that are undone together. */
interface Step {
  isTyping: boolean;
  records: MutationRecord[];
  before: Selected | null;
  after: Selected | null;
}

/**
 * Undoes changes to an edited element, whoever made them: the browser for what is typed, or the editor's own commands.
 * The browser's own undo knows only the former, and fails once the others have moved its texts.
 */
export class EditHistory {
  private readonly done: Step[] = [];
  private readonly undone: Step[] = [];
  private readonly observer = new MutationObserver((records) => this.keep(records));

  constructor(private readonly edited: HTMLElement) {
    this.observer.observe(edited, {
      attributeOldValue: true,
      characterDataOldValue: true,
      childList: true,
      subtree: true,
    });
  }

  /** Begins a step. What is typed on at the same place belongs to one. */
  begin(isTyping = false): void {
    this.keep(this.observer.takeRecords());
    const before = this.selected();
    const last = this.done.at(-1);
    if (isTyping && last?.isTyping && isSame(last.after, before)) return;
    this.done.push({ isTyping, records: [], before, after: before });
  }

  /** Notes where the selection is after a change. */
  end(): void {
    this.keep(this.observer.takeRecords());
    const last = this.done.at(-1);
    if (last) last.after = this.selected();
  }

  undo(): void {
    this.select(this.revert(this.done, this.undone)?.before);
  }

  redo(): void {
    this.select(this.revert(this.undone, this.done)?.after);
  }

  /** The records of taking changes back are what takes that back in turn. Steps that show no change are passed over. */
  private revert(from: Step[], to: Step[]): Step | undefined {
    this.keep(this.observer.takeRecords());
    const shown = this.edited.innerHTML;
    let step: Step | undefined;
    while (this.edited.innerHTML === shown && (step = from.pop())) {
      for (const record of step.records.reverse()) takeBack(record);
      to.push({ ...step, isTyping: false, records: this.observer.takeRecords() });
    }
    return step;
  }

  private keep(records: MutationRecord[]): void {
    if (!records.length) return;
    if (!this.done.length) this.done.push({ isTyping: false, records: [], before: null, after: null });
    this.done.at(-1)!.records.push(...records);
    this.undone.length = 0;
  }

  private selected(): Selected | null {
    const { anchorNode, anchorOffset, focusNode, focusOffset } = this.edited.ownerDocument.getSelection()!;
    return anchorNode && focusNode && { anchor: [anchorNode, anchorOffset], focus: [focusNode, focusOffset] };
  }

  private select(selected?: Selected | null): void {
    if (selected)
      this.edited.ownerDocument.getSelection()!.setBaseAndExtent(...selected.anchor, ...selected.focus);
  }
}

const isSame = (one: Selected | null, other: Selected | null) =>
  !!one &&
  !!other &&
  [...one.anchor, ...one.focus].every((value, at) => value === [...other.anchor, ...other.focus][at]);

function takeBack(record: MutationRecord): void {
  const { target, oldValue } = record;
  if (record.type === 'characterData') (target as CharacterData).data = oldValue!;
  else if (record.type === 'attributes') setAttribute(target as HTMLElement, record.attributeName!, oldValue);
  else {
    for (const node of record.addedNodes) (node as ChildNode).remove();
    for (const node of record.removedNodes) target.insertBefore(node, record.nextSibling);
  }
}

/** The page's content policy allows styles only through the style object. */
export function setAttribute(element: HTMLElement, name: string, value: string | null): void {
  if (!value && name === 'style') element.removeAttribute(name);
  else if (value === null) element.removeAttribute(name);
  else if (name === 'style') element.style.cssText = value;
  else element.setAttribute(name, value);
}
