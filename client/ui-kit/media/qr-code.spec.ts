/*
 * Renders the QR code component with one text after another and compares the drawn pixels, where a
 * hidden canvas counts as null.
 */
import { TestBed } from '@angular/core/testing';
import { provideTranslateService } from '@ngx-translate/core';

import { QrCodeComponent } from './qr-code.component';

it('draws a QR code anew for each text, and never leaves an outdated one standing', async () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const fixture = TestBed.createComponent(QrCodeComponent);
  fixture.componentRef.setInput('label', 'Code');
  const draw = async (content: string) => {
    fixture.componentRef.setInput('content', content);
    await fixture.whenStable();
    const canvas: HTMLCanvasElement = fixture.nativeElement.querySelector('canvas');
    return canvas.hidden ? null : canvas.toDataURL();
  };
  const [first, second] = [await draw('first'), await draw('second')];
  // Two checks in one: the second drawing exists, and it differs from the first.
  expect([first, null]).not.toContain(second);
  expect(await draw('first')).toBe(first);
  // 8 × 1000 = 8000 characters are more than a QR code can hold, so the drawing fails and the
  // canvas is hidden.
  expect(await draw('too long'.repeat(1000))).toBeNull();
  expect(fixture.nativeElement.querySelector('app-load-failed')).not.toBeNull();
});
