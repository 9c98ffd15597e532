export { UserInfoComponent } from '../users/user-info.component';
