export { ChannelFormComponent } from '../form/channel-form.component';
export {
  type ChannelFormData,
  editedChannelData,
  newChannelData,
  ttlInSeconds,
} from '../form/channel-form-data';
