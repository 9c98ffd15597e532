/** What other screens may use of the frame. */
export { ResponsiveWebAppService } from './responsive-web-app.service';
export { ConnectionService } from './server-address/connection.service';
export { ServerAddressFormComponent } from './server-address/server-address-form.component';
