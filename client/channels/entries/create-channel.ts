export { CreateChannelComponent } from '../dialogs/create-channel.component';
export { CreateChannelModalComponent } from '../dialogs/create-channel-modal.component';
export { EarlyKeys } from '../dialogs/early-keys';
