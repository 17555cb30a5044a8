/*
 * Runs `ps` and `top` through a complete chat shell on Linux, to see that they list processes
 * started elsewhere but never print an environment. A `sleep` started outside the shell serves as
 * the mark: its arguments should show up, the variable it was given should not.
 */
import { spawn } from 'node:child_process'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { CHAT, createChatDisk, SESSION } from '../../file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../worker/chat-shell.ts'
import { CommandRuns, withCommandRuns } from '../../command-runs.ts'

test.runIf(process.platform === 'linux')(
  'every process is listed, but no environment',
  async () => {
    const disk = createChatDisk()
    const theirs = spawn('sleep', ['61.5'], { env: { THEIR_KEY: 'a-secret-key' } })
    onTestFinished(() => void theirs.kill())
    const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
    const run = async (command: string) => {
      // A new record for each command, so that `ran` holds just the programs of that one.
      const runs = new CommandRuns()
      return { ...(await withCommandRuns(runs, () => shell.exec(command))), ran: runs.rows() }
    }

    const listed = await run('ps -ef | grep "sleep 61.5"; ps -o pid= -p 1')
    expect(listed.stdout).toContain('sleep 61.5')
    expect(listed.ran).toContainEqual(expect.objectContaining({ name: 'ps', source: 'system', sandbox: 'skipped' }))
    expect((await run('ps -C sleep -o args= --sort -etime')).stdout).toContain('sleep 61.5')
    expect((await run('top -bn1 -w 200 | head -3')).stdout).toContain('Tasks:')

    disk.write(path.join(disk.home, '.toprc'), 'x')
    // Different spellings that mix `e` with other letters, with and without a dash. Depending on
    // how `ps` reads them, `e` selects every process or adds the environment.
    for (const call of [
      'ps axe',
      'ps eww',
      'ps -e -ax',
      'ps -axe',
      'ps -a -ux -e',
      'ps -auxe',
      'ps -gxe',
      'ps -ue -ax',
      'ps -ex',
      'ps -x -N --sort -euser',
      'PS_PERSONALITY=bsd ps -eww',
    ]) {
      // Whether the call ran inside or outside doesn't matter here, only that the variable's value
      // is missing from the output.
      const { stdout } = await run(call)
      expect([call, stdout]).toEqual([call, expect.not.stringContaining('a-secret-key')])
    }
    expect(await run('cat <(ps -o pid= -p 1)')).toMatchObject({ stdout: expect.stringMatching(/^ *1\n$/), stderr: '' })
    // The program's loader would complain about the file.
    expect(await run('LD_PRELOAD=/nowhere.so ps -o pid= -p 1')).toMatchObject({ exitCode: 0, stderr: '' })
    // The refused call still runs, but in the sandbox, where the `sleep` isn't visible. The reason
    // is added to its standard error.
    const refused = await run('ps axe')
    expect(refused.stderr).toContain('ps: `e` keeps this call in the sandbox')
    expect(refused.stdout).not.toContain('sleep 61.5')
    expect(refused.ran).toEqual([expect.objectContaining({ name: 'ps', sandbox: 'bwrap' })])
  },
  60_000,
)
