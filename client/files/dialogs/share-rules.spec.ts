/*
 * Checks `refusalFor` with a table of file kinds, targets and the setting that allows plain files
 * in encrypted chats. The records are bare models that carry just the fields the rules read, and
 * `null` in the last column means the files may be sent.
 */
import { ChannelTypeEnum, Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import { User } from '@core/models/people/user';
import { describe, expect, it } from 'vitest';
import { refusalFor, ShareRefusal } from './share-rules';

/**
 * Derives `encrypted` from the method, because the rules read both fields and they must agree.
 */
const file = (encryptionMethod: FileEncryptionMethod) =>
  Object.assign(new CloudFile(), {
    encryptionMethod,
    encrypted: encryptionMethod !== FileEncryptionMethod.None,
  });
const channel = (channelType: ChannelTypeEnum, encrypted: boolean) =>
  Object.assign(new Chat(), { type: ChatTypeEnum.Channel, channelType, encrypted });

const files = {
  plain: file(FileEncryptionMethod.None),
  chatKey: file(FileEncryptionMethod.Old),
  device: file(FileEncryptionMethod.Megolm),
};
/**
 * A person counts as encrypted through a public key alone, so `newcomer` stands for an unencrypted
 * target.
 */
const targets = {
  open: channel(ChannelTypeEnum.Public, false),
  closed: channel(ChannelTypeEnum.Closed, true),
  device: channel(ChannelTypeEnum.Encrypted, true),
  person: Object.assign(new User(), { publicKey: 'key' }),
  newcomer: new User(),
};

describe('where files may be sent', () => {
  // The order of the rules shows in the mixed rows: `plain` with `chatKey` to `open` fails on the
  // encrypted file, to `closed` on the plain one.
  it.each([
    [['plain'], 'closed', true, null],
    [['plain'], 'person', false, ShareRefusal.EncryptedChat],
    [['plain'], 'newcomer', false, null],
    [['plain'], 'device', true, ShareRefusal.OtherEncryption],
    [['chatKey'], 'person', false, null],
    [['chatKey'], 'newcomer', true, ShareRefusal.UnencryptedChat],
    [['chatKey'], 'device', true, ShareRefusal.OtherEncryption],
    [['device'], 'closed', true, ShareRefusal.OtherEncryption],
    [['device'], 'device', false, null],
    [['plain', 'chatKey'], 'open', false, ShareRefusal.UnencryptedChat],
    [['plain', 'chatKey'], 'closed', false, ShareRefusal.EncryptedChat],
  ] as const)('%s to %s, plain files allowed: %s', (kinds, target, allowsPlain, refusal) => {
    expect(
      refusalFor(
        kinds.map((kind) => files[kind]),
        targets[target],
        allowsPlain,
      ),
    ).toBe(refusal);
  });
});
