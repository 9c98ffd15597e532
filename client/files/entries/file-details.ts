export { CloudRightInfoComponent } from '../details/cloud-right-info.component';
