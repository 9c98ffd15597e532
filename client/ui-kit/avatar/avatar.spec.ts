/*
 * Tests the avatar parts: the numbers for the corner marks, the shield, the online dot and the row
 * of pictures. The component tests replace the services with subjects and promises that the test
 * settles by hand, so it decides the order in which answers arrive. Each of them sets inputs,
 * waits until the fixture is stable and then looks at the elements drawn.
 */
import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject, NEVER } from 'rxjs';

import { User } from '@core/models/people/user';
import { OnlineStatusService } from '@core/services/online-status.service';

import { AvatarTypeEnum, ImgCornerDecorator } from './avatar-enums';
import { UserVerification } from './avatar-services';
import { AvatarWrapperComponent } from './avatar-wrapper.component';
import { decorationFor } from './decorations';
import { OnlineIndicatorComponent } from './online-indicator.component';
import { ProfileImageComponent } from './profile-image.component';

/**
 * Copies the fields onto a real User, because the row tells users from channels by "instanceof".
 * The data address makes the template draw an image without a server.
 */
const person = (id: number) => Object.assign(new User(), { id, name: `Person ${id}`, image: 'data:,' });

it('sizes and places the marks of an avatar', () => {
  const { OnlineStatus, Shield, Camera, Federation } = ImgCornerDecorator;
  const sizes = (
    [
      [OnlineStatus, 30],
      [OnlineStatus, 200],
      [Shield, 30],
      [Shield, 40],
      [Shield, 100],
      [Camera, 30],
      [Camera, 100, AvatarTypeEnum.AvatarLarge],
      [Federation, 30],
    ] as const
  ).map((mark) => {
    // Left is the side compared, so marks that set no left displacement give undefined. A shield
    // at 100 would be 50, is held at 32 and moves by -8.
    const { decoratorSizeInPx, leftDisplacement } = decorationFor(mark[0], mark[1], mark[2]);
    return [decoratorSizeInPx, leftDisplacement];
  });
  expect(sizes).toEqual([
    [8, undefined],
    [24, undefined],
    [15, -4],
    [20, -5],
    [32, -8],
    [7.5, undefined],
    [24, undefined],
    [7, -4],
  ]);
});

it('shows the shield of the present user only, however late an answer comes', async () => {
  const answers = new Map<number, (isVerified: boolean) => void>();
  const changes$ = new BehaviorSubject<unknown>([]);
  TestBed.configureTestingModule({
    providers: [
      provideRouter([]),
      provideTranslateService(),
      { provide: OnlineStatusService, useValue: { onlineStatusUpdates: () => NEVER } },
      {
        provide: UserVerification,
        useValue: {
          changes$,
          // Keeps the promise open until the test calls the stored function. A second question
          // about the same user replaces the first function.
          isVerified: (user: User) => new Promise((resolve) => answers.set(user.id, resolve)),
        },
      },
    ],
  });
  const fixture = TestBed.createComponent(ProfileImageComponent);
  const settle = async () => {
    // Lets the callback that waits for the answer run first; it sets the signal whose redraw the
    // next line waits for.
    await Promise.resolve();
    await fixture.whenStable();
  };
  const hasShield = () => fixture.nativeElement.querySelector('[data-icon="shield"]') !== null;
  fixture.componentRef.setInput('topDecoType', ImgCornerDecorator.Shield);
  fixture.componentRef.setInput('user', person(1));
  await settle();
  answers.get(1)!(true);
  await settle();
  expect(hasShield()).toBe(true);

  // Makes the component ask again about person 1. That question stays open and is the one answered
  // late, after the user has changed.
  changes$.next([]);
  await settle();
  expect(hasShield(), 'while it is checked again').toBe(true);
  fixture.componentRef.setInput('user', person(2));
  await settle();
  // Person 2 has no answer yet: the change of id alone takes the shield away.
  expect(hasShield(), 'another user').toBe(false);
  answers.get(1)!(true);
  await settle();
  expect(hasShield(), 'a late answer').toBe(false);
});

it('shows nobody online by an older record than what is known', async () => {
  const known$ = new BehaviorSubject(true);
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: OnlineStatusService, useValue: { onlineStatusUpdates: () => known$ } },
    ],
  });
  const fixture = TestBed.createComponent(OnlineIndicatorComponent);
  fixture.componentRef.setInput('userId', 1);
  await fixture.whenStable();
  expect(fixture.nativeElement.querySelector('span')).not.toBeNull();
  known$.next(false);
  // The new flag makes the component subscribe again, and the subject repeats its last value,
  // false, which overrides the flag.
  fixture.componentRef.setInput('isOnline', true);
  await fixture.whenStable();
  expect(fixture.nativeElement.querySelector('span')).toBeNull();
});

it('shows nine people and a mark for the rest, or all of them', async () => {
  TestBed.configureTestingModule({});
  const fixture = TestBed.createComponent(AvatarWrapperComponent);
  const count = async (closable: boolean) => {
    fixture.componentRef.setInput('closable', closable);
    await fixture.whenStable();
    const element: HTMLElement = fixture.nativeElement;
    // Counts pictures, held back entries and the mark for more, in this order: 12 people give 9, 3
    // and 1.
    return ['img', '.empty', '.more'].map((selector) => element.querySelectorAll(selector).length);
  };
  fixture.componentRef.setInput(
    'items',
    Array.from({ length: 12 }, (_, index) => person(index)),
  );
  expect(await count(false)).toEqual([9, 3, 1]);
  expect(await count(true)).toEqual([12, 0, 0]);
});
