/*
 * Feeds files to the drop zone and the image picker through synthetic events and checks what they
 * emit. `ZoneComponent` records the output of the directive, and small stubs play the file system
 * entries of a drop. Reading a drop is asynchronous, so its results are polled. The flag for drags
 * that begin in the page is module state, so a case that sets it has to end the drag as well.
 */
import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { provideTranslateService, TranslateService } from '@ngx-translate/core';

import { FileDropDirective } from './file-drop.directive';
import { ImagePickerComponent } from './image-picker.component';

@Component({
  imports: [FileDropDirective],
  template: `
    <div
      appFileDrop
      acceptedFileExt=".csv"
      (leaveDropZone)="left = left + 1"
      (dropFiles)="drops.push($event)"
    >
      <p></p>
      <input id="input-field" type="file" hidden />
    </div>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class ZoneComponent {
  left = 0;
  readonly drops: File[][] = [];
}

const file = (name: string) => ({ name, file: (done: (file: File) => void) => done(new File([], name)) });
const lockedFile = (name: string) => ({ name, file: (_: unknown, fail: () => void) => fail() });
const folder = (...entries: object[]) => ({
  isDirectory: true,
  // Five children arrive as batches of 2, 2 and 1, then an empty one ends the loop in
  // `childrenOf`. `splice` uses the entries up, so a folder can be read once.
  createReader: () => ({ readEntries: (done: (batch: object[]) => void) => done(entries.splice(0, 2)) }),
});

function transferOf(file: File): DataTransfer {
  const transfer = new DataTransfer();
  transfer.items.add(file);
  return transfer;
}

beforeEach(() => TestBed.configureTestingModule({ providers: [provideTranslateService()] }));

describe('file drop zone', () => {
  async function show() {
    const fixture = TestBed.createComponent(ZoneComponent);
    await fixture.whenStable();
    const zone: HTMLElement = fixture.nativeElement.firstElementChild;
    const names = () => fixture.componentInstance.drops.map((files) => files.map(({ name }) => name));
    return { host: fixture.componentInstance, zone, names };
  }

  it('flattens folders, and names an unreadable file while delivering the others', async () => {
    const { zone, names } = await show();
    const translations = TestBed.inject(TranslateService);
    translations.setTranslation('en', { 'shared.components.fileDrop.unreadable': '{{names}}' });
    translations.use('en');
    // "d" lies a level deeper but keeps its place, since `Promise.all` returns results in the
    // order of the entries, not of their completion.
    const entries = [folder(file('a'), lockedFile('b'), file('c'), folder(file('d')), file('e')), file('f')];
    const items = entries.map((entry) => ({ webkitGetAsEntry: () => entry }));
    zone.dispatchEvent(Object.assign(new Event('drop'), { dataTransfer: { types: ['Files'], items } }));

    await expect.poll(names).toEqual([['a', 'c', 'd', 'e', 'f']]);
    expect(TestBed.inject(GlobalDialogMessageService).$dialogMessageToDisplay.value?.message).toBe('b');
  });

  it('reports leaving once the drag is outside, also when a child vanished under it', async () => {
    const { host, zone } = await show();
    const drag = (target: Element, type: string, relatedTarget?: Element) =>
      target.dispatchEvent(new DragEvent(type, { bubbles: true, relatedTarget }));
    const child = zone.querySelector('p')!;
    drag(zone, 'dragenter');
    drag(child, 'dragenter');
    // Two enterings have made the counter 2; this leaving brings it to 1, so nothing is reported.
    drag(zone, 'dragleave', child);
    expect(host.left).toBe(0);
    child.remove();
    drag(zone, 'dragenter');
    // The vanished child has left the counter one too high: it stands at 2 and would drop to 1. A
    // related target outside the zone reports the leaving regardless.
    drag(zone, 'dragleave', document.body);
    expect(host.left).toBe(1);
  });

  it('takes files again once a drag from the page is over, or was never allowed to begin', async () => {
    const { zone, names } = await show();
    const fire = (target: Element, type: string, name = 'picture') => {
      const dataTransfer = transferOf(new File([], name));
      target.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
    };
    const picture = zone.querySelector('p')!;
    fire(picture, 'dragstart');
    fire(zone, 'drop');
    picture.remove();
    // The picture is out of the document, so this event does not reach the window; the listener on
    // the picture itself ends the drag.
    fire(picture, 'dragend');
    fire(zone, 'drop', 'a');

    // Runs before the window's listener, which then sees the drag as prevented and does not mark
    // it as the page's own.
    zone.addEventListener('dragstart', (event) => event.preventDefault());
    fire(zone, 'dragstart');
    fire(zone, 'drop', 'b');
    await expect.poll(names).toEqual([['a'], ['b']]);
  });

  it('opens the dialog once for a click, and lets the same file be chosen again', async () => {
    const { zone, names } = await show();
    const field = zone.querySelector('input')!;
    const opened = vi.fn((event: Event) => event.preventDefault());
    field.addEventListener('click', opened);
    // The directive clicks the field, and that click bubbles back to the zone, where it is ignored
    // because the field is its target. The spy prevents it, which keeps the browser's dialog shut.
    zone.click();
    expect([opened.mock.calls.length, field.accept]).toEqual([1, '.csv']);

    field.files = transferOf(new File([], 'users.csv')).files;
    field.dispatchEvent(new Event('change', { bubbles: true }));
    // The name survives although the field is emptied, because the files are copied first.
    expect([names(), field.value]).toEqual([[['users.csv']], '']);
  });
});

describe('image picker', () => {
  const saveButton = () =>
    document.querySelector<HTMLButtonElement>('[data-test-id="image-picker_save_btn"] button')!;

  it('saves a square PNG, and nothing while there is no cropped picture', async () => {
    const fixture = TestBed.createComponent(ImagePickerComponent);
    const choose = (content: Blob) => {
      const { files } = transferOf(new File([content], 'picture.png', { type: 'image/png' }));
      fixture.componentRef.setInput('imageChangedEvent', { target: { files } });
    };
    const saved: string[] = [];
    fixture.componentInstance.onImageCropped.subscribe((picture) => saved.push(picture));

    // Labelled as a PNG but not decodable, so an alert appears and there is nothing to save.
    choose(new Blob(['no picture']));
    await expect.poll(() => document.querySelector('app-alert')).not.toBeNull();
    expect(saveButton().disabled).toBe(true);

    // Twice as wide as high, so a square result cannot be the picture passed through unchanged.
    const canvas = new OffscreenCanvas(200, 100);
    canvas.getContext('2d')!.fillRect(0, 0, 200, 100);
    choose(await canvas.convertToBlob());
    await expect.poll(() => saveButton().disabled).toBe(false);
    saveButton().click();
    const picture = Object.assign(new Image(), { src: saved[0] });
    // The width and height are known once the picture is decoded.
    await picture.decode();
    expect([saved[0].slice(0, 22), picture.width, picture.height]).toEqual([
      'data:image/png;base64,',
      512,
      512,
    ]);
  });
});
