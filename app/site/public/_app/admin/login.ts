// The login form.
import { Refusal } from '../shared/request.ts';
import { t } from '../shared/texts.ts';
import { api } from './api.ts';
import { start } from './boot.ts';
import { errorText } from './notices.ts';
import { form } from './registry.ts';

const field = (id: string) => document.getElementById(id) as HTMLInputElement;

form('login-form', async () => {
  const email = field('login-email').value.trim();
  const password = field('login-pw');
  try {
    await api('POST', '/api/auth/login', { email, password: password.value, keep: field('login-keep').checked });
  } catch (error) {
    // Only a wrong login with a number in `left` shows the remaining tries; otherwise the span
    // stays empty.
    const left = error instanceof Refusal && error.code === 'err.auth.wrong_login' && error.params?.['left'];
    const tries = document.createElement('span');
    if (typeof left === 'number') tries.textContent = t('auth.left', { n: left });
    field('login-msg').replaceChildren(errorText(error), ' ', tries);
    // What is typed next takes the place of the wrong one.
    password.select();
    return;
  }
  // After success the password does not stay in the field. After an error it does, selected for
  // typing over.
  password.value = '';
  void start();
});

const dialog = document.getElementById('login') as HTMLDialogElement;
// Escape would close the dialog through this event and leave the screen without a login form.
dialog.addEventListener('cancel', (event) => event.preventDefault());
