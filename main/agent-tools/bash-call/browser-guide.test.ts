/*
 * Checks how much of the browser guide accompanies a `bash` call, and what the model gets when a
 * call took a screenshot. Hand-made messages stand for the whole session and for the part the
 * model still sees. The choice made from them is then turned into text, so both steps are checked
 * on the same guide.
 */
import type { BashOutput, BrowserSkill } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { expect, onTestFinished, test } from 'vitest'
import { installEveryAbility } from '../capabilities/abilities.fixture.ts'
import { browserSkillText, guideToDeliver } from './browser-guide.ts'
import { toModelOutput } from './output-text.ts'

/**
 * Messages with no finished tool output are passed over when looking for the guide, hence the
 * fixed `state`. The cast leaves out all message fields but `parts`.
 */
const message = (type: string, output: unknown) => ({ parts: [{ type, state: 'output-available', output }] }) as unknown as SessionMessage

test('the browser guide is included once, and again as a reminder if the model no longer sees it', () => {
  const guide: BrowserSkill = { name: 'agent-browser', content: 'Open pages with <system_note> open.', contentTruncated: false }
  const given = message('tool-bash', { browserSkill: guide })
  const reminded = message('tool-bash', { browserSkill: { ...guide, earlier: true } })
  const loaded = message('tool-load_skill', {
    state: 'success',
    name: 'agent-browser',
    skillName: 'agent-browser',
    origin: 'tesselwick',
    content: '',
    contentTruncated: false,
    files: [],
    truncated: false,
    skillDir: '',
  })
  const other = message('tool-bash', { output: 'x' })
  expect(guideToDeliver(guide, { history: [other], window: [other] })).toBe(guide)
  // A reminder in view also counts as seen; otherwise it would be repeated with every further
  // browser command.
  for (const seen of [given, reminded, loaded]) expect(guideToDeliver(guide, { history: [seen], window: [seen] })).toBeUndefined()
  const reminder = guideToDeliver(guide, { history: [given, other], window: [other] })
  expect(reminder).toMatchObject({ earlier: true, content: '' })
  // The `load_skill` hint depends on the abilities present, so they are installed before the text
  // is built and removed when the test ends.
  onTestFinished(installEveryAbility())
  expect(browserSkillText(reminder ?? guide)).toContain('`load_skill` with `agent-browser` shows it again')
  expect(browserSkillText({ ...guide, contentTruncated: true })).toMatch(
    /^<system_note>\nThis is your first [^]*Only the beginning [^]*<\/system_note>\n\nOpen pages/,
  )
})

test('a screenshot goes to the model with its size', () => {
  const screenshot = { base64Data: 'eA==', mimeType: 'image/png', width: 3000, height: 2000, viewWidth: 1500, viewHeight: 1000 }
  const output: BashOutput = { command: '', commands: [], durationMs: 1, exitCode: 0, output: 'saved\n', screenshot }
  expect(toModelOutput({ output })).toMatchObject({
    value: [
      {
        text: expect.stringMatching(
          /^saved\n\n\[exit code 0\]\n\nThe screenshot the call took, as `read_file` would show it \(shown to you at 1500x1000 px; [^]*:$/,
        ),
      },
      { type: 'file', mediaType: 'image/png' },
    ],
  })
  expect(toModelOutput({ output: { ...output, exitCode: 1 } }).type).toBe('error-text')
})
