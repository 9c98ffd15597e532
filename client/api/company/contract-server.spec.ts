import { loadSettings } from '@core/environment/settings';
import { contractServer } from './contract-server';

afterAll(() => loadSettings('data:application/json,{}'));

it.each([
  ['https://contracts.test', true],
  ['http://localhost:4200', true],
  ['http://127.0.0.1', true],
  ['http://contracts.test', false],
  ['http://localhost.contracts.test', false],
  ['http://localhost:80@contracts.test', false],
])('trusts %s with the session key: %s', async (address, isTrusted) => {
  await loadSettings(`data:application/json,{"contractServiceBaseUrl":"${address}"}`);
  expect(contractServer().baseUrl).toBe(isTrusted ? address : '');
});
