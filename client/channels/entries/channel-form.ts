export { ChannelFormComponent } from '../form/channel-form.component';
export { channelChanges, injectChannelEdits } from '../form/channel-edits';
export { type ChannelFormData, editedChannelData, newChannelData } from '../form/channel-form-data';
