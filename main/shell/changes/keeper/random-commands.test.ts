/*
 * Generates shell scripts from a seed, runs them in a watched chat while another program saves in
 * the same folders, takes the noted changes back and compares the tree with its state before. One
 * sequence of numbers feeds first the file sizes, then the commands, so an additional draw
 * anywhere changes what a seed stands for. The timing of the other program still varies between
 * runs.
 */
import { execFileSync, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { takeBack } from './take-back.fixture.ts'
import { createWatchedChat, inWords } from './watched.fixture.ts'

/** Commands of all kinds on the same few files. */
function createCommands(random: (below: number) => number) {
  // Counts on through all scripts of a test, so that `n7` isn't given out twice.
  let fresh = 0
  const pick = <Each>(list: readonly Each[]): Each => list[random(list.length)]
  const folder = () => `d${random(5)}`
  const file = () => `${folder()}/f${random(20)}`
  const free = () => `${pick(['.', 'd1', 'repository'])}/n${fresh++}`
  const python = (script: string) => `/usr/bin/python3 -c "${script}"`
  const inRepository = (command: string) => `cd repository && ${command}`
  const ways = [
    () => `echo x > ${file()}; echo x >> ${file()}`,
    () => `mv ${file()} ${pick([file, free])()}`,
    () => `cp ${file()} ${pick([file, free])()}`,
    () => `rm ${file()}; rm -rf ${folder()}`,
    () => `sed -i s/1/one/ ${file()} ${file()}`,
    () => `mv ${folder()} ${free()}; mv ${folder()} ${folder()}/in`,
    () => `tar xf all.tar; find ${folder()} -name 'f2*' -delete`,
    () => `ln -sfn ${folder()} way && echo through > way/f${random(20)}`,
    () => `ln ${file()} ${free()}; echo hard >> d2/hard; echo link >> link`,
    () => `(sleep 0.05; echo late > ${file()}) & echo now > ${file()}; wait`,
    () => `mkdir -p x/y && echo > x/y/z && rm -r x; chmod 700 ${file()}`,
    () => `truncate -s 2 ${file()}; dd if=/dev/zero of=${file()} bs=3 count=1 seek=2 conv=notrunc status=none`,
    () => `echo ü > d2/ü; mv d2/ü ä${fresh++}`,
    () => python(`import ctypes; ctypes.CDLL(None).renameat2(-100, b'${file()}', -100, b'${pick([file, folder])()}', 2)`),
    () => python(`import mmap; f = open('${file()}', 'r+b'); m = mmap.mmap(f.fileno(), 0); f.close(); m[0:1] = b'M'`),
    () => python(`import os; os.write(os.open('${file()}', os.O_RDWR), b'W')`),
    () => inRepository(`git checkout -q ${pick(['main', 'other'])}`),
    () => inRepository(`echo z > t${random(20)} && git reset -q --hard; touch junk; git clean -fdq`),
    () => inRepository(`git stash -q; git gc -q; echo ${random(99)} > t5 && git commit -qam x`),
  ]
  // One to five lines, as `random(5)` gives 0 to 4. Each has its own subshell, so `cd repository`
  // ends with its line.
  return () => Array.from({ length: 1 + random(5) }, () => `(${pick(ways)()})`).join('\n')
}

const SETTINGS = `export HOME=/nowhere GIT_CONFIG_COUNT=3 GIT_CONFIG_KEY_0=safe.directory GIT_CONFIG_VALUE_0='*'
export GIT_CONFIG_KEY_1=user.email GIT_CONFIG_VALUE_1=a@b GIT_CONFIG_KEY_2=user.name GIT_CONFIG_VALUE_2=a`
/**
 * The branches differ in `t5` to `t15`, `t1` and `new`, so a checkout rewrites, removes and adds
 * files. Ignoring `out*` keeps `git clean -fd` away from what the other program saves.
 */
const PREPARE = `${SETTINGS}
git init -q -b main repository; cd repository; echo 'out*' > .gitignore; for i in $(seq 20); do echo $i > t$i; done
git add .; git commit -qm 1; git checkout -qb other; for i in $(seq 5 15); do echo other $i > t$i; done; git rm -q t1; echo n > new
git add .; git commit -qm 2; git checkout -q main; cd ..; tar cf all.tar d0 d1; ln -s d1/f1 link; ln d2/f2 d2/hard`
/** Another program that saves in the same folders all the time, in place and anew. */
const OUTSIDE = `const fs = require('fs'); let i = 0
setInterval(() => { i++; const name = ['', 'd1/', 'repository/'][i % 3] + 'out' + (i % 30)
  try { if (i % 2) fs.writeFileSync(name, 'by the person ' + i)
    else { fs.writeFileSync(name + '~', 'by the person ' + i); fs.renameSync(name + '~', name) } } catch {} }, 2)`

/** Everything in a folder but what the other program saves, with rights and content. */
function lookAt(folder: string): Map<string, string> {
  // These are left out before anything is read, as the other program may be renaming them at that
  // moment. `.git` stays in, so Git's own files must come back too.
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter(({ name }) => !name.startsWith('out'))
  return new Map(
    entries.map((entry) => {
      const at = path.join(entry.parentPath, entry.name)
      // A link counts by its target, a folder only by its mode.
      const holds = entry.isSymbolicLink()
        ? readlinkSync(at)
        : entry.isFile()
          ? createHash('sha1').update(readFileSync(at)).digest('hex')
          : ''
      return [path.relative(folder, at), `${lstatSync(at).mode.toString(8)} ${holds}`]
    }),
  )
}

/** To try other sequences: `UNDO_SEED=7`, or `UNDO_SEED=1-100`. */
const [FIRST, LAST = FIRST] = (process.env.UNDO_SEED ?? '1-3').split('-').map(Number)
/**
 * `1-3` gives the seeds 1, 2 and 3. With `7` alone, LAST is FIRST and the length is 1.
 */
const SEEDS = Array.from({ length: LAST - FIRST + 1 }, (_, index) => FIRST + index)

test.runIf(process.platform === 'linux').each(SEEDS)(
  'taking back what random commands did gives exactly what was there, while another program saves beside them (%i)',
  async (seed) => {
    const { disk, noted, run } = await createWatchedChat()
    let state = seed
    // Gives 0 to `below - 1`. Seed 1 first leads to the state 1103527590, about 0.514 of the
    // range, so `random(400)` is 205 and `d0/f0` gets 206 lines.
    const random = (below: number) => {
      state = (state * 1103515245 + 12345) % 2147483648
      return Math.floor((state / 2147483648) * below)
    }
    for (let folder = 0; folder < 5; folder++) {
      mkdirSync(path.join(disk.work, `d${folder}`))
      for (let file = 0; file < 20; file++)
        writeFileSync(path.join(disk.work, `d${folder}/f${file}`), `${folder} ${file}\n`.repeat(1 + random(400)))
    }
    // Has to be finished before the other program starts, or `all.tar` could hold its files and
    // unpacking would overwrite them.
    execFileSync('/bin/bash', ['-ec', PREPARE], { cwd: disk.work })
    const outside = spawn(process.execPath, ['-e', OUTSIDE], { cwd: disk.work })
    onTestFinished(() => void outside.kill('SIGKILL'))
    const next = createCommands(random)
    for (let round = 0; round < 12; round++) {
      const [script, before] = [next(), lookAt(disk.work)]
      // The exit code isn't checked, since a random command may name a file that an earlier one
      // has removed.
      await run(`${SETTINGS}\n${script}`, `ses_1-${round}`)
      const changes = await noted(`ses_1-${round}`)
      takeBack(changes)
      // The script is compared with itself so that a failure shows which commands led to it.
      expect([script, inWords(changes, disk.work).filter((words) => words.startsWith('missed')), lookAt(disk.work)]).toEqual([
        script,
        [],
        before,
      ])
    }
  },
)
