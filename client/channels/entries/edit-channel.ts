export { EditChannelComponent } from '../dialogs/edit-channel.component';
