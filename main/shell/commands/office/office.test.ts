import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { writeScriptedOffice } from '../../../runtimes/office/office.fixture.ts'
import { partsOf, workbookBytes } from '../../../runtimes/office/workbook/workbook.fixture.ts'
import { CHAT, createChatDisk, SESSION } from '../../file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../worker/chat-shell.ts'

/**
 * The changed settings are put in place before the shell is created, so that it starts with them.
 */
async function openShell(config: Partial<WorkspaceConfig> = {}) {
  const disk = createChatDisk()
  setWorkspaceConfig({ ...getWorkspaceConfig(), ...config })
  const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
  const inWork = (name: string) => path.join(disk.work, name)
  return { disk, inWork, run: (command: string) => shell.exec(command) }
}

test('wrong words get the usage, and a document that was not written is told as such, whatever lay there before', async () => {
  const { disk, inWork, run } = await openShell()
  writeScriptedOffice(disk.at('programs'), '25.8.0')
  // The folder with the scripted program comes first, so it is found before an installed
  // LibreOffice.
  vi.stubEnv('PATH', [disk.at('programs'), process.env['PATH']].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  disk.write(inWork('a.docx'), 'x')
  // Lies exactly where the conversion to PDF would write. The command must not take this old file
  // for its result, and the last line of the test checks that it is unchanged.
  disk.write(inWork('a.pdf'), 'of another time')
  // Each case has the command, its exit code and the beginning of stderr. `toString` is a name
  // that plain objects inherit, so a careless lookup would find it. `--pages 3-1 missing.docx` has
  // two mistakes, and the one in the arguments must be told first.
  const cases: [string, number, string][] = [
    ['office', 2, ''],
    ['office help', 0, ''],
    ['office toString', 2, 'office: unknown subcommand toString\n'],
    ['office render --pages 3-1 missing.docx', 2, 'office: --pages takes n, n-m or none, not 3-1\n'],
    ['office render a.docx --pages', 2, 'office: --pages needs a value\n'],
    ['office convert a.docx --to exe', 2, 'office: --to takes csv '],
    ['office recalc a.docx', 2, 'office: a.docx: takes .xlsm .xlsx\n'],
    ['office render missing.docx', 1, 'office: missing.docx: no such file\n'],
    ['office render a.docx', 1, `office: LibreOffice could not render it (exit 0):\nconvert ${inWork('a.docx')}\n`],
    ['office convert a.docx --to=.PDF', 1, `office: LibreOffice could not convert it to pdf (exit 0):\nconvert `],
  ]
  for (const [command, exitCode, words] of cases) {
    const { stderr, ...told } = await run(command)
    // The command is part of both arrays so that a failure shows which case it was. The words are
    // escaped because paths and brackets contain pattern characters.
    expect([command, told.exitCode, stderr]).toEqual([command, exitCode, expect.stringMatching(new RegExp(`^${RegExp.escape(words)}`))])
  }
  expect(readFileSync(inWork('a.pdf'), 'utf8')).toBe('of another time')
})

const hasOffice = existsSync('/usr/lib/libreoffice/program/soffice')

test.runIf(hasOffice)(
  'a workbook with macros gets what LibreOffice computes, with its errors told',
  async () => {
    // LibreOffice wants the system's own.
    const { inWork, run } = await openShell({ tempFolders: ['/tmp'] })
    // Counts from 0 to 250 and starts again, so lost or shifted bytes would show.
    const macros = Uint8Array.from({ length: 900 }, (_, index) => index % 251)
    // B1 has the stale value 5 where 2*3 gives 6, C1 and D1 have no stored value, and D1 divides
    // by zero. That makes the 3 formulas, 1 stale value and 1 error expected below.
    const row = '<c r="A1"><v>2</v></c><c r="B1"><f>A1*3</f><v>5</v></c><c r="C1"><f>A1&amp;" & "&amp;B1</f></c><c r="D1"><f>A1/0</f></c>'
    // A bare `&` isn't valid in XML, so the one inside the quoted text is escaped here.
    const sheets = { Data: `<sheetData><row r="1">${row.replace(' & ', ' &amp; ')}</row></sheetData>` }
    const given = await workbookBytes({ sheets, others: { 'xl/vbaProject.bin': macros } })
    writeFileSync(inWork('book.xlsm'), given)

    const errors = '✗ 1 error\n  Data!D1  #DIV/0!  A1/0\n'
    const checked = await run('office recalc --check book.xlsm')
    // The exit code is 1 because the workbook contains an error, though the check itself worked.
    expect(checked).toMatchObject({
      exitCode: 1,
      stderr: '',
      stdout: `✓ book.xlsm  3 formulas recalculated, 1 cached value was stale, nothing written (--check)\n${errors}`,
    })
    expect(Buffer.compare(readFileSync(inWork('book.xlsm')), given)).toBe(0)

    expect(await run('office recalc book.xlsm')).toMatchObject({ exitCode: 1, stdout: expect.stringContaining('values written') })
    const [before, after] = [await partsOf(given), await partsOf(readFileSync(inWork('book.xlsm')))]
    expect(after['xl/vbaProject.bin']).toBe(before['xl/vbaProject.bin'])
    // C1 is marked as text and D1 as an error, each with its computed value, while the formulas
    // stay as they were.
    expect(after['xl/worksheets/sheet1.xml']).toContain(
      '<c r="B1"><f>A1*3</f><v>6</v></c><c r="C1" t="str"><f>A1&amp;" &amp; "&amp;B1</f><v>2 &amp; 6</v></c><c r="D1" t="e"><f>A1/0</f><v>#DIV/0!</v></c>',
    )
  },
  60_000,
)
