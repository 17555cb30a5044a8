import { mkdtemp, rm } from 'node:fs/promises'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { z } from 'zod'
import { MICROSOFT, WINDOWS_PUBLISHER_NAMES } from './settings.ts'

const TIMEOUT_MS = 300_000
const MAX_REPORT_BYTES = 64 * 1024 * 1024
const EXECUTABLES = ['.exe', '.dll', '.node']
/** The name under which a package contains Velopack's updater. */
const UPDATER_FILE = 'Squirrel.exe'

export class UnsignedUpdateError extends Error {
  override name = 'UnsignedUpdateError'
  constructor() {
    super("The update Tesselwick downloaded isn't signed by its publisher, so it wasn't installed.")
  }
}

const ReportSchema = z.object({ file: z.string(), status: z.string(), subject: z.string().nullable() })
type SignatureReport = z.infer<typeof ReportSchema>
export type OutsideSigner = { organisation: string; files: readonly string[] }
type SignatureVerdict = { ok: true; count: number } | { ok: false; problems: string[] }

type Package = {
  /** The name of the app's main executable in the package. */
  executable: string
  logger: Pick<Logger, 'info' | 'error'>
  run: RunProgram
  /** Copies the package's updater. The folder is deleted after the check. */
  takeUpdater?: (file: string) => Promise<void>
  publishers?: readonly string[]
  environment?: Record<string, string | undefined>
}

/** Checks that every program in the package is signed by someone who may sign it. Throws otherwise. */
export async function verifyPackageSignatures(file: string, given: Package): Promise<void> {
  const { executable, logger, run, takeUpdater, publishers = WINDOWS_PUBLISHER_NAMES, environment = process.env } = given
  const started = performance.now()
  // Unpack next to the package: in the temporary folder, agents' programs could replace the updater after the check.
  const folder = await mkdtemp(path.join(path.dirname(file), 'tesselwick-update-'))
  try {
    await unpackExecutables(file, folder, run, environment)
    const app = path.join(folder, 'lib', 'app')
    const reports = await readSignatures(app, run, environment)
    const verdict = judgeSignatures({ publishers, reports, required: [executable], outsideSigner: MICROSOFT })
    const name = path.basename(file)
    if (!verdict.ok) {
      logger.error(`Refusing ${name}: ${verdict.problems.join('; ')}`)
      throw new UnsignedUpdateError()
    }
    const took = Math.round(performance.now() - started)
    logger.info(`Checked the signatures of ${verdict.count} executables in ${name} in ${took} ms`)
    await takeUpdater?.(path.join(app, UPDATER_FILE))
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Uses Windows' own `tar` by its full path, since the PATH may lead to another program of that name. */
async function unpackExecutables(file: string, folder: string, run: RunProgram, environment: Record<string, string | undefined>) {
  const tar = path.win32.join(environment.SystemRoot || 'C:\\Windows', 'System32', 'tar.exe')
  // The program is case-sensitive, but Windows also runs a file that ends in `.EXE`.
  const wanted = EXECUTABLES.flatMap((extension) => [
    '--include',
    `*${extension.replace(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`)}`,
  ])
  const { code, stderr } = await run(tar, ['-xf', file, '-C', folder, ...wanted], { timeoutMs: TIMEOUT_MS })
  if (code !== 0) throw new Error(`The update could not be unpacked: ${stderr.trim() || `tar ended with ${code}`}`)
}

const ROOT = 'TESSELWICK_SIGNATURE_ROOT'
const READ_SIGNATURES = `$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$root = (Resolve-Path -LiteralPath $env:${ROOT}).ProviderPath.TrimEnd('\\')
$found = @(Get-ChildItem -LiteralPath $root -Recurse -File -Force | Where-Object { '.exe', '.dll', '.node' -contains $_.Extension } | ForEach-Object {
  $signature = Get-AuthenticodeSignature -LiteralPath $_.FullName
  $subject = $null
  if ($signature.SignerCertificate) { $subject = $signature.SignerCertificate.Subject }
  @{ file = $_.FullName.Substring($root.Length + 1); status = $signature.Status.ToString(); subject = $subject }
})
ConvertTo-Json -InputObject $found -Compress -Depth 3`

async function readSignatures(folder: string, run: RunProgram, environment: Record<string, string | undefined>) {
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', READ_SIGNATURES]
  const { code, stdout, stderr, truncated } = await run('powershell.exe', args, {
    // If the app was started from a newer PowerShell, the inherited path would lead to modules that don't load in this one.
    env: { ...environment, PSModulePath: undefined, [ROOT]: folder },
    maxOutputBytes: MAX_REPORT_BYTES,
    timeoutMs: TIMEOUT_MS,
  })
  if (code !== 0 || truncated)
    throw new Error(`The update's signatures could not be read: ${stderr.trim() || `PowerShell ended with ${code}`}`)
  return parseSignatureReports(stdout)
}

/** PowerShell may return a single record without a list around it. */
export function parseSignatureReports(output: string): SignatureReport[] {
  const text = output.replace(/^\uFEFF/, '').trim()
  if (!text) return []
  const read: unknown = JSON.parse(text)
  return z
    .array(ReportSchema)
    .parse(Array.isArray(read) ? read : [read])
    .map((report) => ({ ...report, file: report.file.replaceAll('\\', '/') }))
}

const IN_WORDS: Record<string, string> = {
  NotSigned: 'not signed',
  HashMismatch: 'changed since it was signed',
  NotTrusted: 'signed by somebody whom this computer does not trust',
  NotSupportedFileFormat: 'of a kind that cannot be signed',
  Incompatible: 'signed in a way that this computer does not know',
  UnknownError: 'signed with a certificate that could not be checked',
}

type Judging = {
  publishers: readonly string[]
  reports: readonly SignatureReport[]
  required: readonly string[]
  outsideSigner: OutsideSigner
}

export function judgeSignatures({ publishers, reports, required, outsideSigner }: Judging): SignatureVerdict {
  const problems: string[] = []
  const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()
  const byOther = ({ file, subject }: SignatureReport) => `${file} is signed by someone else (${subject ?? 'no subject'})`
  for (const name of required) {
    const report = reports.find(({ file }) => isSame(file, name))
    if (!report) problems.push(`${name} is missing`)
    else if (report.status === 'Valid' && !isPublisher(report, publishers)) problems.push(byOther(report))
  }
  if (!reports.length) problems.push('it has no executables to check')
  for (const report of reports) {
    const { file, status } = report
    if (status !== 'Valid') problems.push(`${file} is ${IN_WORDS[status] ?? status}`)
    else if (!required.some((name) => isSame(name, file)) && !isPublisher(report, publishers) && !isThirdPartyFile(report, outsideSigner))
      problems.push(byOther(report))
  }
  return problems.length ? { ok: false, problems } : { ok: true, count: reports.length }
}

/** Certificates write the same company's name with or without commas and dots. */
const plainName = (name: string) => name.toLowerCase().replace(/[.,]/g, ' ').replace(/\s+/g, ' ').trim()
const isNamed = (name: string | undefined, names: readonly string[]) =>
  name !== undefined && names.some((one) => plainName(one) === plainName(name))

function isPublisher({ subject }: SignatureReport, publishers: readonly string[]): boolean {
  if (subject === null) return false
  const name = parseDistinguishedName(subject)
  return isNamed(name.get('O') ?? name.get('CN'), publishers)
}

/** Whether a library is signed by its own maker, and may be. */
function isThirdPartyFile({ file, subject }: SignatureReport, { organisation, files }: OutsideSigner): boolean {
  if (subject === null || !isNamed(parseDistinguishedName(subject).get('O'), [organisation])) return false
  const name = path.posix.basename(file).toLowerCase()
  return files.some((one) => one.toLowerCase() === name)
}

/** Parses a certificate's subject into its parts, by upper-case key. The first value of a key counts. */
export function parseDistinguishedName(name: string): Map<string, string> {
  const parts = new Map<string, string>()
  for (let at = 0, equals; (equals = name.indexOf('=', at)) >= 0;) {
    const key = name.slice(at, equals).trim().toUpperCase()
    at = equals + 1
    while (name[at] === ' ') at++
    // Quoted values may contain commas, and a quote within them is doubled.
    const quoted = /^"((?:[^"]|"")*)"?/.exec(name.slice(at))
    const comma = name.indexOf(',', at + (quoted?.[0].length ?? 0))
    const end = comma < 0 ? name.length : comma
    if (!parts.has(key)) parts.set(key, quoted ? quoted[1].replaceAll('""', '"') : name.slice(at, end).trim())
    at = end + 1
  }
  return parts
}
