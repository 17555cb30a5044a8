import { existsSync, lstatSync } from 'node:fs'
import path from 'node:path'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { currentCall } from '../../../base/turns/call-context.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { watchingProgramsOf } from '../../../shell/commands/git/made-repositories.ts'
import { chatNativeReach } from '../../../shell/paths/session-layout.ts'
import { MANAGED_PYTHON_VERSION } from '../../../shell/environment/python-tools-env.ts'
import { runToEnd } from '../run-uv.ts'
import { pythonBaseDir } from './base-record.ts'

/** Python also looks for modules in the folders listed in such a file, after the environment's own packages. */
const LINK_FILE = 'tesselwick-base.pth'

/**
 * Gives a virtual environment the current base packages. Only for environments of the managed Python, for which the packages were compiled.
 */
export async function linkPythonBase(chatId: ChatId, venv: string): Promise<void> {
  const base = pythonBaseDir()
  const libraries = process.platform === 'win32' ? 'Lib' : path.join('lib', `python${MANAGED_PYTHON_VERSION}`)
  const packages = path.join(venv, libraries, 'site-packages')
  const link = path.join(packages, LINK_FILE)
  if (!base || !existsSync(packages)) return
  const text = `${lineFor(base)}\n`
  if (textOf(link) === text) return
  const { nativeReach = await chatNativeReach({ chatId }) } = currentCall()
  // If this fails, Python still runs, and the next use of the environment tries again.
  await watchingProgramsOf(chatId, () =>
    runToEnd(process.execPath, {
      args: ['-e', REPLACE_FILE, link, text],
      cwd: venv,
      env: getWorkspaceConfig().nodeExecEnv ?? {},
      reach: nativeReach,
    }),
  )
}

/**
 * Python reads the file in the encoding of the computer or the command. With characters of another one, the packages aren't found or Python
 * doesn't even start. A line of code avoids this.
 */
function lineFor(folder: string): string {
  if (/^[ -~]*$/.test(folder)) return folder
  const inPython = JSON.stringify(folder).replace(/[^ -~]/gu, (letter) => `\\U${letter.codePointAt(0)!.toString(16).padStart(8, '0')}`)
  return `import sys; sys.path.append(${inPython})`
}

/**
 * A program restricted to the chat's access writes this file. The chat could have replaced the environment's folders with a link to any
 * place on the computer.
 */
const REPLACE_FILE = `
const { renameSync, writeFileSync } = require('node:fs')
const [file, text] = process.argv.slice(1)
const temporary = file + '.' + crypto.randomUUID() + '.tmp'
writeFileSync(temporary, text, { flag: 'wx' })
renameSync(temporary, file)
`

function textOf(file: string): string | undefined {
  try {
    return lstatSync(file).isFile() ? readWholeNow(file).toString() : undefined
  } catch {
    // There is no file yet.
    return undefined
  }
}
