export { DeviceRequestsComponent } from '../requests/device-requests.component';
