import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { Bash } from 'just-bash'
import { onTestFinished, vi } from 'vitest'
import { permissionsFileIn } from '../../permissions/settings.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { sessionLayout } from '../paths/session-layout.ts'
import { shellFs } from './shell-fs.ts'

export const CHAT = 'a-chat' as ChatId
export const SESSION = 'ses_1' as SessionId

/** A home folder with an open workspace and one chat, for one test. */
export function createChatDisk(settings: Record<string, unknown> = {}) {
  const root = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'chat-disk-')))
  const home = path.join(root, 'home')
  const at = (...names: string[]) => path.join(home, ...names)
  const homedir = vi.spyOn(os, 'homedir').mockReturnValue(home)
  const machineDir = at('.config/Tesselwick/machines/one')
  const work = at('.tesselwick/work/one', CHAT)
  const records = at('Tesselwick/.tesselwick/chats', CHAT)
  setWorkspaceConfig({
    rootDir: at('Tesselwick'),
    chatsDir: path.dirname(records),
    userDataDir: at('.config/Tesselwick'),
    runtimeDir: at('.config/Tesselwick/runtime'),
    workspaceMachineDir: machineDir,
    workFoldersDir: path.dirname(work),
    systemSkillsDir: path.join(root, 'app/skills'),
    tempFolders: [path.join(root, 'tmp')],
    nativeSandbox: true,
  } as unknown as WorkspaceConfig)
  onTestFinished(() => {
    homedir.mockRestore()
    setWorkspaceConfig(undefined)
    // Only the system's administrator can read the copy of a closed folder, so open it first.
    spawnSync('chmod', ['-R', 'u+rwX', root])
    rmSync(root, { recursive: true, force: true })
  })

  const write = (file: string, text: string) => {
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, text)
    return file
  }
  const set = (given: Record<string, unknown>) => write(permissionsFileIn(machineDir), JSON.stringify(given))
  set(settings)
  mkdirSync(work, { recursive: true })
  mkdirSync(path.join(root, 'tmp'))
  write(path.join(records, 'session.jsonl'), 'RECORDS\n')

  return {
    at,
    home,
    machineDir,
    records,
    root,
    /** Replaces the permission settings. */
    set,
    work,
    write,
    layout: () => sessionLayout({ chatId: CHAT, sessionId: SESSION }),
    async run(command: string) {
      const layout = await sessionLayout({ chatId: CHAT, sessionId: SESSION })
      const { fs, refusals } = await shellFs(layout)
      const shell = new Bash({ fs, cwd: layout.chat.shellRoot, env: { HOME: home } })
      try {
        const { exitCode, stderr, stdout } = await shell.exec(command)
        return { exitCode, stdout, stderr, refusals: [...refusals] }
      } catch (error) {
        return { exitCode: 1, stdout: '', stderr: String(error), refusals: [...refusals] }
      }
    },
    read: (file: string) => readFileSync(file, 'utf8'),
  }
}

export const rule = (folder: string, level: string) => ({ path: folder, level, addedAt: '2026-01-01T00:00:00.000Z' })
export const grant = (folder: string, more: Record<string, unknown> = {}) => ({
  path: folder,
  grantedAt: '2026-01-01T00:00:00.000Z',
  source: 'card',
  ...more,
})
export const chat = (held: Record<string, unknown>) => ({ chats: { [CHAT]: { grants: [], appGrants: [], denials: [], ...held } } })
