// Before the first upload the site's owner has verified their e-mail address with the service. The site holds to that by
// itself; this asks before anything is sent, and has the mail sent.
import { t } from '../../../shared/texts.ts';
import { api } from '../../api.ts';
import { fail, toast } from '../../notices.ts';

type Answer = { need?: boolean; email?: string; sent?: boolean };

/** For the life of the page. */
let isVerified = false;

/** Whether the upload may begin. */
export async function ownerVerify(): Promise<boolean> {
  if (isVerified) return true;
  // Who can't be asked holds nobody up.
  const { need } = await ask({}).catch((): Answer => ({}));
  if (!need) {
    isVerified = true;
    return true;
  }
  if (!confirm(`${t('upv.h')}\n${t('upv.p')}\n\n${t('upv.send')}?`)) return false;
  try {
    const answer = await ask({ send: true });
    isVerified = !answer.need;
    if (answer.need && answer.sent === false) toast(t('upv.limit'), true);
    else if (answer.need) toast(t('upv.sent', { email: answer.email ?? '' }));
  } catch (error) {
    fail(error);
  }
  return isVerified;
}

function ask(body: object): Promise<Answer> {
  return api<Answer>('POST', '/api/admin/owner-verify', body);
}
