import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

const root = path.resolve(import.meta.dirname, '..')

test.runIf(process.platform === 'linux').each([
  ['too small', '', /need 2\.3 GB of free room, and there is 0\.0 GB [^]*\nFree another 2\.3 GB/],
  ['full', 'cat /dev/zero > full 2>/dev/null;', /need 2\.3 GB of free room, and there is 0\.0 GB/],
  [
    'full of what a killed installation left',
    'mkdir -p dist/installation; cat /dev/zero > dist/installation/x 2>/dev/null;',
    /there is 0\.0 GB/,
  ],
])('on a disk that is %s, nothing is installed, and the person is told how much room is missing', (_, fill, words) => {
  const disk = mkdtempSync(path.join(tmpdir(), 'small-disk-'))
  onTestFinished(() => rmSync(disk, { recursive: true }))
  const script = `cp -r ${root}/build ${root}/package.json ${root}/package-lock.json . && ${fill} ls -a > /dev/null
    "$0" build/command.mjs start; echo "exit $?"; ls -A . dist 2>/dev/null | grep -v -x -e full`
  const inDisk = ['--dev-bind', '/', '/', '--size', '50000000', '--tmpfs', disk, '--chdir', disk]
  const { stderr, stdout } = spawnSync('bwrap', [...inDisk, 'sh', '-c', script, process.execPath], { encoding: 'utf8' })
  expect(stderr).toMatch(words)
  expect(stdout).toMatch(/^exit 1\n/)
  expect(stdout).not.toMatch(/installation|node_modules|turn/)
})
