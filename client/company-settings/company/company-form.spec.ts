/*
 * Checks how the form turns typed text into the record to be sent, which input it refuses, and
 * which edits outlive a save. The cases start from one stored organisation with 1537 kilobytes and
 * 12 users, over which edits are laid. No injector is set up, as the form consists of plain
 * signals.
 */
import { Company } from '@core/models/company/company';
import { type CompanyFields, CompanyForm } from './company-form';

const companyOf = (more: object = {}) =>
  new Company().deserialize({
    name: 'Grid',
    quota: 1537,
    domain: 'grid.example',
    users: { created: 12 },
    ...more,
  });

function formWith(edits: Partial<CompanyFields>): CompanyForm {
  const form = new CompanyForm();
  form.company.set(companyOf());
  form.set(edits);
  return form;
}

describe('CompanyForm', () => {
  // With 1537 stored, the field shows 1.5009765625. That text must give 1537 again, while "1,5" is
  // converted: 1.5 * 1024 = 1536.
  it.each<[Partial<CompanyFields>, object]>([
    [{}, { quota: 1537, maxUsers: null, domain: 'grid.example' }],
    [{ quota: '1,5' }, { quota: 1536 }],
    [{ quota: ' 20 ' }, { quota: 20_480 }],
    [{ quota: '1.5009765625' }, { quota: 1537 }],
    [{ hasLimit: true }, { maxUsers: 12 }],
    [{ hasLimit: false, limit: '40' }, { maxUsers: null }],
    [{ domain: '' }, { domain: '' }],
  ])('wants the edits %j as %j', (edits, sent) => {
    expect(formWith(edits).wanted()).toMatchObject(sent);
  });

  it('demands numbers, and a text for the market "other"', () => {
    expect(formWith({ hasLimit: true, limit: '' }).lacksLimit()).toBe(true);
    expect(formWith({ hasLimit: false, limit: '' }).lacksLimit()).toBe(false);
    for (const quota of ['much', '', '10,000', '1.000,0', '5 GB', '-1'])
      expect(formWith({ quota }).lacksQuota(), quota).toBe(true);
    expect(formWith({ market: 'other', marketOther: ' ' }).lacksMarket()).toBe(true);
    expect(formWith({ market: 'other', marketOther: 'Rafts' }).lacksMarket()).toBe(false);
  });

  it('knows edits that would be lost', () => {
    // Typing the stored name again leaves an entry among the edits, yet nothing would be lost, so
    // it must not count.
    expect([{}, { name: 'Grid' }, { name: 'Net' }].map((edits) => formWith(edits).isEdited())).toEqual([
      false,
      false,
      true,
    ]);
  });

  it('shows stored values after a save, except where an edit was refused or came later', () => {
    const form = formWith({ name: ' Net ', domain: 'a.example', market: 'EH' });
    // Taken before the domain changes again, so settling must keep "b.example". The market stays
    // too, as it isn't among the settled fields.
    const sent = form.values();
    form.set({ domain: 'b.example' });
    form.company.set(companyOf({ name: 'Net', domain: 'a.example' }));
    form.settle(sent, ['name', 'domain']);
    expect(form.values()).toMatchObject({ name: 'Net', domain: 'b.example', market: 'EH' });
  });
});
