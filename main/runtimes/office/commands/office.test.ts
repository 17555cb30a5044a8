/*
 * Runs the `office` command in a real chat shell and checks its output, its exit codes and the
 * files it leaves. Except in the last test, `soffice` is a script placed first in PATH, which each
 * test extends to write just the files it needs. These are mostly plain copies of the input, so
 * their content tells which document was converted and how. The last test needs an installed
 * LibreOffice and is skipped without one.
 */
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { broughtCommands } from '../../../shell/brought-commands.ts'
import { runtimeCommands } from '../../commands.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { writeScriptedOffice } from '../office.fixture.ts'
import { partsOf, workbookBytes } from '../workbook/workbook.fixture.ts'
import { writeState } from '../../python/base/base-record.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { CHAT, createChatDisk, SESSION } from '../../../shell/file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../../shell/worker/chat-shell.ts'

broughtCommands.from(runtimeCommands).give()

async function openShell(config: Partial<WorkspaceConfig> = {}) {
  const disk = createChatDisk()
  // The overrides go on top of the settings in force once the disk exists, and have to be in place
  // before the shell is created.
  setWorkspaceConfig({ ...getWorkspaceConfig(), ...config })
  const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
  const inWork = (name: string) => path.join(disk.work, name)
  return { disk, inWork, run: (command: string) => shell.exec(command) }
}

test('wrong arguments show the usage, and a document that was not written is reported, whatever was there before', async () => {
  const { disk, inWork, run } = await openShell()
  const soffice = writeScriptedOffice(disk.at('programs'), '25.8.0')
  vi.stubEnv('PATH', [disk.at('programs'), process.env['PATH']].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  disk.write(inWork('a.docx'), 'x')
  // This older PDF must not pass for a result. The conversion writes to a new folder, so a file
  // that lies beside the document doesn't count.
  disk.write(inWork('a.pdf'), 'of another time')
  // Each case has a command, its exit code and the start of its stderr. The case with `3-1` names
  // a missing file on purpose: the pages are refused before the file is looked for. `toString` is
  // a property that every plain object inherits, and must not be found as a subcommand.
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
    // The command is part of the comparison so that a failure shows which case it was. The words
    // are escaped, since they contain dots and parentheses, and only the beginning has to match.
    expect([command, told.exitCode, stderr]).toEqual([command, exitCode, expect.stringMatching(new RegExp(`^${RegExp.escape(words)}`))])
  }
  expect(readFileSync(inWork('a.pdf'), 'utf8')).toBe('of another time')

  // `$&` puts the matched text back, so the script now sleeps before that line and is still
  // running when the timeout strikes.
  writeFileSync(soffice, readFileSync(soffice, 'utf8').replace('echo "Warning', 'sleep 20\n$&'))
  // The exit code and the output are those of `ls`. Empty output means that the conversion's
  // folder was removed although the command was stopped.
  expect(await run('timeout 1 office render a.docx; ls $TMPDIR')).toMatchObject({ exitCode: 0, stdout: '' })
})

/** Draws one page for each line of the document. */
const RASTERISER = `
class PdfDocument(list):
    def __init__(self, source): super().__init__(map(Page, open(source)))
class Page(str):
    def get_size(self): return 800, 400
    def render(self, scale): return Page(f"{scale} {self}")
    def to_pil(self): return self
    def save(self, file): open(file, "w").write(self)
`

test('a rendered document gets images of the requested pages or a reason, and a workbook that is only checked is not changed', async () => {
  const { disk, inWork, run } = await openShell({
    nodeExecEnv: {},
    uvBinPath: path.join(import.meta.dirname, '../../python/uv.fixture.py'),
  })
  const soffice = writeScriptedOffice(disk.at('programs'), '25.8.0')
  // Writes the import filter that the script was given into the .odt, where the test can read it
  // with `cat`.
  appendFileSync(soffice, 'name=$(basename "$input"); printf "%s\\n" "$@" | grep infilter > "$outdir/${name%.*}.odt"\n')
  // The "PDF" is the text of the document, from which the rasteriser below makes one page per
  // line.
  appendFileSync(soffice, 'for to in pdf xlsx; do cp "$input" "$outdir/${name%.*}.$to"; done\n')
  // Every first start fails silently.
  const failsOnce = '[ -f "$outdir/tried" ] || { touch "$outdir/tried"; exit 1; }\n'
  writeFileSync(soffice, readFileSync(soffice, 'utf8').replace('echo "Warning', `${failsOnce}$&`))
  vi.stubEnv('PATH', [disk.at('programs'), process.env['PATH']].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  const runtime = runtimeLayout(getWorkspaceConfig().runtimeDir)
  mkdirSync(runtime.python, { recursive: true })
  disk.write(inWork('a.docx'), 'page\n'.repeat(22))

  // With a recorded failure there are no page images, but the PDF is delivered all the same and
  // the command says why.
  writeState({ failedAt: Date.now() })
  expect((await run('office render a.docx --out .')).stdout).toBe(
    "✓ a.pdf\n! no page images: Python's PDF packages could not be installed\n",
  )
  // The drawing program adds this set's folder to Python's path, so its `import pypdfium2` finds
  // the rasteriser. The new state also replaces the failure recorded above.
  const set = 'a'.repeat(32)
  disk.write(path.join(runtime.pythonBase, set, 'pypdfium2.py'), RASTERISER)
  writeState({ set })
  const many = '✓ a.pdf  22 pages\n✓ a-pages/page-1.png … page-20.png\n  the first 20 of 22 pages; --pages n-m draws others\n'
  expect(await run('office render a.docx --out .')).toMatchObject({ exitCode: 0, stderr: '', stdout: expect.stringContaining(many) })
  // The range is first cut to 20 pages, 21 to 40, and then to the end of the document, which
  // leaves 21 and 22.
  expect((await run('office render a.docx --pages 21-90 --out .')).stdout).toContain('✓ a-pages/page-21.png … page-22.png\n')
  // Page 23 is past the end: nothing is drawn, and that is no error. The path is absolute because
  // the folder lies outside the working folder.
  expect((await run('office render a.docx --pages 23 --out $TMPDIR/out')).stdout).toMatch(/^✓ \/.*\/a\.pdf {2}22 pages\n$/)
  expect(readdirSync(inWork('a-pages'))).toHaveLength(22)
  // The longer side is 800, so the scale is min(2, 1600 / 800). Python's `min` returns the first
  // of equal values, the integer 2, and therefore the text is "2" and not "2.0".
  expect(readFileSync(inWork('a-pages/page-22.png'), 'utf8')).toBe('2 page\n')

  // Without the right encoding, "Müller" would become "MÃ¼ller".
  writeFileSync(inWork('new.csv'), 'Müller,1\n')
  writeFileSync(inWork('old.csv'), 'Müller,1\n', 'latin1')
  writeFileSync(inWork('old.txt'), 'Müller\r\n', 'latin1')
  writeFileSync(inWork('page.html'), '<p>Müller</p>')
  // `old.csv` and `old.txt` both become `old.odt`. The second may replace the first, because the
  // command made that file itself and nobody changed it.
  const opened = await run(
    'for file in new.csv old.csv old.txt page.html; do office convert $file --to odt >/dev/null; cat ${file%.*}.odt; done',
  )
  // The two CSV files differ only in their encoding, and their filters only in the third number.
  expect(opened.stdout.trim().split('\n')).toEqual([
    '--infilter=Text - txt - csv (StarCalc):44,34,76,1',
    '--infilter=Text - txt - csv (StarCalc):44,34,1,1',
    '--infilter=Text (encoded):ANSI,CRLF,,,',
    '--infilter=HTML (StarWriter)',
  ])

  // The cached value is already right, so the report below mentions no stale value.
  const workbook = await workbookBytes({ sheets: { Data: '<sheetData><row r="1"><c r="A1"><f>1</f><v>1</v></c></row></sheetData>' } })
  writeFileSync(inWork('b.xlsx'), workbook)
  expect((await run('office recalc --check b.xlsx')).stdout).toBe('✓ b.xlsx  1 formula recalculated, nothing written (--check)\n')
  expect(Buffer.compare(readFileSync(inWork('b.xlsx')), workbook)).toBe(0)
})

test('a document that somebody signed or edited is never replaced, and looking at one leaves its folder as it is', async () => {
  const { disk, inWork, run } = await openShell()
  const soffice = writeScriptedOffice(disk.at('programs'), '25.8.0')
  appendFileSync(soffice, 'name=$(basename "$input"); for to in pdf odt; do cp "$input" "$outdir/${name%.*}.$to"; done\n')
  vi.stubEnv('PATH', [disk.at('programs'), process.env['PATH']].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  disk.write(inWork('contract.docx'), 'draft')
  disk.write(inWork('other/contract.docx'), 'another')
  disk.write(inWork('contract.pdf'), 'signed')

  // Both documents are called contract.docx. The folder for looking includes a hash of the full
  // path, so the second PDF doesn't overwrite the first, and `cat` finds both.
  const looks = await run('office render contract.docx --pages none; office render other/contract.docx --pages none')
  const shown = looks.stdout.match(/(?<=✓ ).+/g) ?? []
  expect((await run(`cat ${shown.join(' ')}`)).stdout).toBe('draftanother')
  const refused = { exitCode: 1, stderr: expect.stringMatching(/^office: contract\.pdf is there already.*--out/) }
  expect(await run('office render contract.docx --pages none --out .')).toMatchObject(refused)
  expect(await run('office convert contract.docx --to pdf')).toMatchObject(refused)
  // Neither the looks nor the refused conversions left anything in the working folder.
  expect(readdirSync(disk.work).toSorted()).toEqual(['contract.docx', 'contract.pdf', 'other'])
  expect(readFileSync(inWork('contract.pdf'), 'utf8')).toBe('signed')

  disk.write(inWork('contract.docx'), 'final')
  expect(await run('rm contract.pdf; office convert contract.docx --to pdf')).toMatchObject({ exitCode: 0 })
  disk.write(inWork('contract.docx'), 'last')
  // The PDF is still as the command wrote it, so it is replaced without asking. After the next
  // write its content differs from what was noted, and the same command is refused.
  expect(await run('office convert contract.docx --to pdf; cat contract.pdf')).toMatchObject({ stdout: '✓ contract.pdf\nlast' })
  disk.write(inWork('contract.pdf'), 'signed')
  expect(await run('office convert contract.docx --to pdf')).toMatchObject(refused)
})

test('a converted workbook shows the values that LibreOffice can’t compute as they were', async () => {
  const { disk, inWork, run } = await openShell()
  const soffice = writeScriptedOffice(disk.at('programs'), '25.8.0')
  const workbook = (formula: string, value: string) =>
    workbookBytes({ sheets: { Data: `<sheetData><row r="1"><c r="A1"><f>${formula}</f><v>${value}</v></c></row></sheetData>` } })
  // What the script returns as the computed workbook: the function's name in lower case, and 0
  // where the given workbook has 8.
  writeFileSync(disk.at('computed.xlsx'), await workbook('_xlfn.xlookup(1)', '0'))
  // Prints the recalculation modes from the profile of the run, one character for each, without
  // line breaks.
  const modes = `grep -o 'RecalcMode" oor:op="fuse"><value>.' "$profile/user/registrymodifications.xcu" | grep -o '.$' | tr -d '\\n'`
  // A conversion to xlsx gets the computed workbook. Any other copies its input to book.pdf, so
  // that the test can open what was handed over for the PDF.
  appendFileSync(
    soffice,
    `case "$*" in
      *"--convert-to xlsx"*) cp ${disk.at('computed.xlsx')} "$outdir/book.xlsx" ;;
      *) cp "$input" "$outdir/book.pdf"; ${modes} > "$outdir/modes.pdf" ;;
    esac\n`,
  )
  vi.stubEnv('PATH', [disk.at('programs'), process.env['PATH']].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  writeFileSync(inWork('book.xlsx'), await workbook('_xlfn.XLOOKUP(1)', '8'))
  const { stdout } = await run('office convert book.xlsx --to pdf')
  expect(stdout).toContain('  Data!A1: LibreOffice cannot compute XLOOKUP\n✓ book.pdf\n')
  // The workbook handed over has the old value 8 in place of the formula, so the PDF can't show
  // the computed 0.
  expect((await partsOf(readFileSync(inWork('book.pdf'))))['xl/worksheets/sheet1.xml']).toContain('<c r="A1"><v>8</v></c>')
  expect(readFileSync(inWork('modes.pdf'), 'utf8')).toBe('10')

  // This formula uses no unknown function: nothing is reported, and the modes differ from those
  // above.
  writeFileSync(inWork('book.xlsx'), await workbook('1+1', '8'))
  expect((await run('office convert book.xlsx --to pdf; cat modes.pdf')).stdout).toBe('✓ book.pdf\n✓ modes.pdf\n00')
})

const hasOffice = existsSync('/usr/lib/libreoffice/program/soffice')

test.runIf(hasOffice)(
  'a workbook with macros gets LibreOffice’s results, and its errors are reported',
  async () => {
    // LibreOffice needs the system's own temporary folder.
    const { inWork, run } = await openShell({ tempFolders: ['/tmp'] })
    // The bytes repeat only after 251, so lost or shifted bytes would show in the comparison.
    const macros = Uint8Array.from({ length: 900 }, (_, index) => index % 251)
    // B1 has the wrong cached value 5 instead of 2 * 3 = 6, while C1 and D1 have none. Only B1 is
    // reported as stale: a missing value doesn't count.
    const row = '<c r="A1"><v>2</v></c><c r="B1"><f>A1*3</f><v>5</v></c><c r="C1"><f>A1&amp;" & "&amp;B1</f></c><c r="D1"><f>A1/0</f></c>'
    const sheets = { Data: `<sheetData><row r="1">${row.replace(' & ', ' &amp; ')}</row></sheetData>` }
    const given = await workbookBytes({ sheets, others: { 'xl/vbaProject.bin': macros } })
    writeFileSync(inWork('book.xlsm'), given)

    // The values are written despite the error in D1. The exit code is 1, but stderr stays empty
    // because the command itself worked.
    expect(await run('office recalc book.xlsm')).toMatchObject({
      exitCode: 1,
      stderr: '',
      stdout: '✓ book.xlsm  3 formulas recalculated, 1 cached value was stale, values written\n✗ 1 error\n  Data!D1  #DIV/0!  A1/0\n',
    })
    const [before, after] = [await partsOf(given), await partsOf(readFileSync(inWork('book.xlsm')))]
    expect(after['xl/vbaProject.bin']).toBe(before['xl/vbaProject.bin'])
    expect(after['xl/worksheets/sheet1.xml']).toContain(
      '<c r="B1"><f>A1*3</f><v>6</v></c><c r="C1" t="str"><f>A1&amp;" &amp; "&amp;B1</f><v>2 &amp; 6</v></c><c r="D1" t="e"><f>A1/0</f><v>#DIV/0!</v></c>',
    )
  },
  60_000,
)
