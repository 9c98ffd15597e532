import { type EnvironmentProviders, inject, makeEnvironmentProviders } from '@angular/core';
import { MessageFactory } from '@api/messages/message-factory';
import { ChatFinder } from '@crypto/chat-keys/chat-finder';

let services: typeof import('./messaging-services') | undefined;

/** Fetches the messaging services. Every route that works with chats awaits it before its first service is made. */
export async function loadMessaging(): Promise<true> {
  services ??= await import('./messaging-services');
  return true;
}

function loaded(): NonNullable<typeof services> {
  if (!services) throw new Error('Await loadMessaging() before anything that works with chats.');
  return services;
}

/** Gives the server calls and the key services what they need of the messaging core, without its code at the start. */
export function provideMessaging(): EnvironmentProviders {
  return makeEnvironmentProviders([
    { provide: ChatFinder, useFactory: () => inject(loaded().ChatService) },
    { provide: MessageFactory, useFactory: () => inject(loaded().MessageFactoryService) },
  ]);
}
