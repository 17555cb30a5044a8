/*
 * Makes a stand-alone replacement for LibreOffice and a loopback archive that serves it, so that
 * tests can install and run it without the real download. `writeScriptedOffice` writes the program
 * for tests that need it on the PATH. `servedRelease` packs the same program as a real .deb inside
 * a tarball, serves it, and returns a `Release` whose size and hash match, together with the list
 * of requested addresses.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import type { Artifact, Release } from '../releases/release.ts'

/** Replaces LibreOffice. It accepts the few command lines that the app uses and, like LibreOffice, exits with 0 when it fails. */
const PROGRAM = `#!/bin/sh
for arg in "$@"; do
  case "$arg" in
    -env:UserInstallation=*) profile=\${arg#*=file://} ;;
    --version) echo "LibreOffice $(cat "$(dirname "$0")/version") 40(Build:2)"; exit 0 ;;
    --terminate_after_init)
      mkdir -p "$profile/user/temp"
      sed -i 's|<value>0</value>|<value>1</value>|' "$profile/user/registrymodifications.xcu" || exit 3
      exit 0 ;;
    --outdir) next=outdir ;;
    --*) next= ;;
    *) [ "$next" = outdir ] && outdir=$arg; next=; input=$arg ;;
  esac
done
echo "Warning: failed to launch javaldx - java may not function correctly" >&2
[ -f "$input" ] || { echo "Error: source file could not be loaded" >&2; exit 0; }
grep -c 'fuse' "$profile/user/registrymodifications.xcu" > "$outdir/settings" || exit 4
echo "convert $input"
`

export function writeScriptedOffice(folder: string, version: string): string {
  mkdirSync(folder, { recursive: true })
  const soffice = path.join(folder, 'soffice')
  writeFileSync(soffice, PROGRAM)
  // A newly written file is not executable, and the tests start it as a program.
  chmodSync(soffice, 0o755)
  // The script reads this file from its own folder to answer `--version`, so the two have to stay
  // side by side.
  writeFileSync(path.join(folder, 'version'), version)
  return soffice
}

/**
 * One entry of an `ar` archive, the format of a .deb. The header is 60 bytes: 16 for the name, 32
 * for the time, owner and mode, 10 for the size and 2 to end it. Data of odd length is followed by
 * one newline, because entries start at even offsets; the size leaves that byte out.
 */
const arMember = (name: string, data: Buffer) =>
  Buffer.concat([
    Buffer.from(`${name.padEnd(16)}${'0'.padEnd(32)}${String(data.length).padEnd(10)}\`\n`, 'latin1'),
    data,
    Buffer.alloc(data.length % 2, '\n'),
  ])

/** A Linux tarball like those of The Document Foundation. Its only package contains the fake LibreOffice. */
function makeDebTarball(folder: string, version: string): Artifact & { bytes: number } {
  const at = (name: string) => path.join(folder, name)
  const tar = (...args: string[]) => execFileSync('tar', args)
  writeScriptedOffice(at('tree/opt/libreoffice/program'), version)
  mkdirSync(at('LibreOffice_Linux_deb/DEBS'), { recursive: true })
  tar('-cJf', at('data.tar.xz'), '-C', at('tree'), './opt')
  // The extra `x` makes the first member 5 bytes long, so a reader that ignores the padding would
  // miss the start of the second.
  const members = [arMember('debian-binary', Buffer.from('2.0\nx')), arMember('data.tar.xz/', readFileSync(at('data.tar.xz')))]
  writeFileSync(at('LibreOffice_Linux_deb/DEBS/core.deb'), Buffer.concat([Buffer.from('!<arch>\n'), ...members]))
  tar('-czf', at('office.tar.gz'), '-C', folder, 'LibreOffice_Linux_deb')
  // Only the tarball stays in the served folder; the parts it was built from are removed.
  for (const name of ['tree', 'LibreOffice_Linux_deb', 'data.tar.xz']) rmSync(at(name), { recursive: true })
  const bytes = readFileSync(at('office.tar.gz'))
  return { file: 'office.tar.gz', bytes: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') }
}

/** An archive on loopback with a release that contains the fake LibreOffice. Addresses with `cut-off` break off. */
export async function servedRelease(folder: string, version: string) {
  mkdirSync(folder, { recursive: true })
  const artifact = makeDebTarball(folder, version)
  // Filled by the server for each request, including those that are cut off. Tests read it to
  // count downloads and may empty it.
  const asked: (string | undefined)[] = []
  const server = createServer((request, response) => {
    asked.push(request.url)
    const bytes = readFileSync(path.join(folder, artifact.file))
    if (!request.url?.includes('cut-off')) return response.end(bytes)
    // The full length is announced but the connection is closed after 100 bytes, so the client can
    // tell that the body is incomplete.
    response.writeHead(200, { 'content-length': bytes.length })
    response.write(bytes.subarray(0, 100), () => response.destroy())
  })
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const archive = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const release: Release = {
    name: 'LibreOffice',
    archive,
    version,
    artifacts: { [`${process.platform}-${process.arch}`]: artifact },
  }
  return { artifact, asked, release }
}
