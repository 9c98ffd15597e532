import type { Demo } from '../demo/demo';

const ADDRESS = 'https://weather.norrvik.example/ice';
/** The page exists nowhere, so its details must never count as too old. */
const FOREVER = 2147483647;
const PYLON =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 60 60"><path fill="#c5d8e6" d="M0 0h60v60H0z"/><circle cx="46" cy="14" r="7" fill="#fdf3dc"/><path fill="#9db5c9" d="m0 46 16-12 18 11 12-8 14 8v15H0z"/><path fill="#fff" d="M0 53q30-8 60 0v7H0z"/><path fill="none" stroke="#2f3a52" stroke-width="1.4" d="m20 56 7-49 7 49M16 17h22M18 26h18m-12 0 8 14-11 10m9-24-8 14 11 10"/></svg>';

/** Gives the field service's ice warning a link with a card. */
export function addDemoLinks({ state }: Demo): void {
  const link = state.links.add({
    url: ADDRESS,
    requested_url: ADDRESS,
    title: 'Ice warning for the east coast',
    description: 'Freezing rain is expected until late morning. Lines above 300 m may carry heavy ice.',
    image: `data:image/svg+xml;base64,${Buffer.from(PYLON).toString('base64')}`,
    time: FOREVER,
  });
  const warning = state.messages.find(({ text }) => text.startsWith('Good morning. Ice warning until ten'))!;
  state.messages.update(warning, { text: `${warning.text}\n${ADDRESS}`, links: [{ ...link }] });
}
