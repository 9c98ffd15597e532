/** What other screens may use of the frame. */
export { ResponsiveWebAppService } from './responsive-web-app.service';
