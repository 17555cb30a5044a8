import type { CaptureBuild, CaptureMeta } from '../../../src/shared/captures.ts'
import { capturePath, readMeta } from './capture-files.ts'
import { currentBuild, isSameBuild } from './current-build.ts'
import { CAPTURE_KEYWORD } from './png-text.ts'

/** A note for a coding agent about a capture, and the path where the agent finds it. */
export async function captureAgentNote(name: string): Promise<{ note: string; path: string }> {
  const path = capturePath(name)
  const meta = await readMeta(path)
  const lines = [
    `Screenshot of the Tesselwick app window: ${path}`,
    'Open the image at that path to see what I captured.',
    ...(meta ? linesOf(meta) : []),
  ]
  return { note: lines.join('\n'), path }
}

function linesOf({ build, chatId, chatTitle, edited, os, screen, takenAt, theme, window, workspace, zoom }: CaptureMeta): string[] {
  const chat = chatTitle === undefined && chatId === undefined ? '' : ', chat'
  const title = chatTitle === undefined ? '' : ` "${chatTitle}"`
  const id = chatId === undefined ? '' : ` (id ${chatId})`
  const percent = Math.round(zoom * 100)
  return [
    '',
    `Taken: ${new Date(takenAt).toLocaleString()}`,
    `Build: ${buildLine(build)}`,
    `Screen: ${screen}${chat}${title}${id}`,
    `Window: ${window.width} × ${window.height} at ${percent}% zoom, ${theme} theme, ${os.platform} ${os.release} ${os.arch}`,
    ...(workspace === undefined ? [] : [`Workspace: ${workspace}`]),
    ...(edited ? ['The picture was cropped or marked up after it was taken.'] : []),
    '',
    `The PNG also carries this as JSON in an iTXt chunk with the keyword "${CAPTURE_KEYWORD}", including the on-screen box of every element when it was taken${edited ? ' (dropped by the edit)' : ''}.`,
  ]
}

function buildLine({ branch, commit, env, name, version }: CaptureBuild): string {
  const more = Object.entries({ worktree: name, branch, commit }).flatMap(([what, value]) => (value ? [`${what} ${value}`] : []))
  return `${version} ${env}${more.length ? ` (${more.join(', ')})` : ''}`
}

const CAPTURES_REPORT_PATH = 'captures.json'

/** The file in a report that describes the captures sent with it. `image` is the name of a capture's picture in the report. */
export async function capturesReportFile(captures: readonly { image: string; meta: CaptureMeta }[]) {
  const sentFrom = await currentBuild()
  const described = captures.map(({ image, meta }) => ({
    image,
    sameBuild: isSameBuild(meta.build, sentFrom),
    ...meta,
    // Left out: there are many, and only cropping needs them.
    elements: undefined,
  }))
  return { path: CAPTURES_REPORT_PATH, content: JSON.stringify({ captures: described, sentFrom }, null, 2) }
}
