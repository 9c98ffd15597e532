export { CallHostComponent } from '../call-host.component';
