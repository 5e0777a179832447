// Builds once before the tests, so that tests can start the real programs from `dist`. TVR_BUILD names the targets to
// build where not all are wanted.
import { build } from './build.mjs';

export default async function setUpTests() {
  await build(process.env.TVR_BUILD?.split(',').filter(Boolean));
}
