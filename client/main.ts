import '@core/environment/trusted-scripts';
import { LocationStrategy } from '@angular/common';
import {
  provideHttpClient,
  withInterceptors,
  withNoXsrfProtection,
  ɵREQUESTS_CONTRIBUTE_TO_STABILITY,
} from '@angular/common/http';
import { inject, Injector, provideZonelessChangeDetection } from '@angular/core';
import { bootstrapApplication, REMOVE_STYLES_ON_COMPONENT_DESTROY } from '@angular/platform-browser';
import {
  provideRouter,
  withComponentInputBinding,
  withNavigationErrorHandler,
  withRouterConfig,
} from '@angular/router';
import { leaveKeysToInputMethods } from '@base/input-methods';
import { onlineStatusInterceptor } from '@core/services/online-status-interceptor';
import { OnlineUsersSource } from '@core/services/online-users-source';
import { provideCoreStart } from '@core/start';
import { provideAppStore } from '@core/store/app-state';
import { provideAttachmentUploads } from '@files/entries/provide-uploads';
import { AppComponent } from '@frame/app.component';
import { LayerHistory } from '@frame/layer-history';
import { tellFailedNavigation } from '@frame/missing-code.service';
import { appRoutes } from '@frame/routes';
import { captureConsole } from '@frame/start/early-console';
import { cleanUpFormerSession } from '@frame/start/window-session';
import { loadIconSprite } from '@kit/icon/icon-sprite';
import { dropStraySecondClicks, takeHeldEnterOnce } from '@kit/overlay/second-clicks';
import { provideDeviceEncryption } from '@messaging/provide-device-encryption';
import { provideMessaging } from '@messaging/provide-messaging';
import { from, switchMap } from 'rxjs';

/** The first screen does without the calls about users. */
function lazyOnlineUsers(): OnlineUsersSource {
  const injector = inject(Injector);
  return {
    listOnlineUsers: (userIds) =>
      from(import('@api/users/users.service')).pipe(
        switchMap(({ UsersService }) => injector.get(UsersService).listOnlineUsers(userIds)),
      ),
  };
}

leaveKeysToInputMethods();
dropStraySecondClicks();
takeHeldEnterOnce();
captureConsole();
void loadIconSprite();
cleanUpFormerSession()
  .then(() =>
    bootstrapApplication(AppComponent, {
      providers: [
        provideZonelessChangeDetection(),
        // With each sheet that goes or comes the browser styles the whole page anew: twice for every opened chat.
        { provide: REMOVE_STYLES_ON_COMPONENT_DESTROY, useValue: false },
        // No server reads its token from a cookie, and looking for one stops the page for each request.
        provideHttpClient(withInterceptors([onlineStatusInterceptor]), withNoXsrfProtection()),
        // Nobody waits for the client to become stable, and each answer would have a frame drawn for it. The name is
        // private to Angular: should an update take it away, the client works without this line.
        { provide: ɵREQUESTS_CONTRIBUTE_TO_STABILITY, useValue: false },
        provideRouter(
          appRoutes,
          withComponentInputBinding(),
          withNavigationErrorHandler(tellFailedNavigation),
          // The user has been told; whoever waits for the navigation goes on.
          withRouterConfig({ resolveNavigationPromiseOnError: true }),
        ),
        { provide: LocationStrategy, useClass: LayerHistory },
        provideAppStore(),
        { provide: OnlineUsersSource, useFactory: lazyOnlineUsers },
        provideCoreStart(),
        provideMessaging(),
        provideDeviceEncryption(),
        provideAttachmentUploads(),
      ],
    }),
  )
  .catch((error: unknown) => console.log(error));
