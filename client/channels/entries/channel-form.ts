export { ChannelFormComponent } from '../form/channel-form.component';
export { type ChannelFormData, editedChannelData, newChannelData } from '../form/channel-form-data';
