import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../../base/workspace-config.ts'
import { createChatDisk } from '../../../shell/file-system/chat-disk.fixture.ts'
import { shellFs } from '../../../shell/file-system/shell-fs.ts'
import { mayReadIn } from '../../../shell/paths/refusals.ts'
import { giveFile } from './given-files.ts'

test.runIf(process.platform === 'linux')(
  'a page gets nothing from the computer’s own /tmp, even by a link in the chat’s folder',
  async () => {
    const disk = createChatDisk()
    setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: undefined }))
    const others = mkdtempSync('/tmp/others-')
    onTestFinished(() => rmSync(others, { recursive: true }))
    const secret = path.join(others, 'payslip.txt')
    writeFileSync(secret, 'SECRET')
    const link = path.join(disk.work, 'payslip.txt')
    symlinkSync(secret, link)
    const layout = await disk.layout()
    await expect(giveFile('tab', link, layout)).rejects.toThrow("can't be read")
    expect(mayReadIn(layout)(secret)).toBe(false)

    const { fs } = await shellFs(layout)
    await fs.mkdir(others, { recursive: true })
    await fs.writeFile(secret, 'own')
    for (const named of [link, secret]) expect(readFileSync(await giveFile('tab', named, layout), 'utf8')).toBe('own')
  },
)
