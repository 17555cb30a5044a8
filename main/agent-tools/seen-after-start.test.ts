/*
 * Checks that a session's knowledge of a file outlasts two restarts, of which the first follows
 * its own program's change and the second a save by the person.
 */
import { expect, test } from 'vitest'
import { openWriter, restarted } from './seen-files.fixture.ts'

// In a file of its own, since the app’s modules are loaded anew.

test('after the app was started anew, it still tells what the person wrote from what the chat’s programs did', async () => {
  const text = 'It had rained all night.\n\nNobody was up yet.\n\nThen the gate opened.\n'
  const [saved, rewritten] = [`Only the old cat sat there.\n\n${text}`, text.replace('opened', 'creaked')]
  let writer = await openWriter()
  writer.write('one.md', text)
  const rewrite = writer.call('write_file', 'one.md', { content: rewritten })
  await writer.turn(writer.bash('cat one.md'), writer.bash(`sed -i 's/all night/for hours/' one.md; sleep 0.1`))
  writer = await restarted(writer)
  await writer.turn(rewrite)
  // The `sed` changed the file after it was read, but that was the session's own doing, so the
  // rewrite goes through.
  expect(writer.read('one.md')).toBe(rewritten)
  writer.save('one.md', saved)
  writer = await restarted(writer)
  // The same call is refused now, because the person's save came in between.
  const [told] = await writer.turn(rewrite)
  expect([told, writer.read('one.md')]).toEqual([expect.stringContaining('Nothing was written'), saved])
  await writer.close()
}, 60_000)
