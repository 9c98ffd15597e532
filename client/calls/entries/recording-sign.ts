export { RecordingSignComponent } from '../screen/recording-sign.component';
