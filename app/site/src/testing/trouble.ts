// Stands before a site whose storage and static files give trouble: the header `x-trouble: fail meta/tvr.json` makes the
// reads of that name fail for a request, and with `hang` they never end.
export const TROUBLE = `
import site from './index.js';
export default {
  fetch(request, env, ctx) {
    const [how, what] = (request.headers.get('x-trouble') ?? '').split(' ');
    const through = (target, name) => (given, ...more) => {
      if (!how || !String(given).includes(what)) return target[name](given, ...more);
      return how === 'hang' ? new Promise(() => {}) : Promise.reject(new Error('out of order'));
    };
    const of = (target, names) => new Proxy(target, {
      get: (_, name) => (names.includes(name) ? through(target, name) : target[name]?.bind?.(target) ?? target[name]),
    });
    return site.fetch(request, { ...env, BUCKET: of(env.BUCKET, ['get']), ASSETS: of(env.ASSETS, ['fetch']) }, ctx);
  },
};`;
