/*
 * Lets two windows and an agent act at random on one folder, and then checks that each word they
 * wrote can still be found somewhere. `act` performs one step in a window, `command` makes up
 * shell commands for the agent, and `createAgent` plays the model behind the chat, so that turns
 * stay open while others act. All of them register their words through `newWord`, which
 * `lostWords` compares with the files, trash, versions, notices and unsaved edits after each
 * burst. Choices come from one seeded source, and a failure prints the seed with the log of steps.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { moveToLinuxTrash } from '@tesselwick/desktop/system/linux-trash.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { VERSIONS_FOLDERS } from '@tesselwick/shared/versions-folder.ts'
import { expect, test } from 'vitest'
import { randomFrom } from '../main/files/actions/random-actions.fixture.ts'
import { startProvider, type Provider, type Reply } from './provider/start-provider.ts'
import { createLeftEdits, loadFilesWindow, type FilesWindow } from './windows/files-window.ts'
import { openChats } from './windows/open-chats.ts'

/** To try another sequence, with a list of all steps: `LOST_SEED=7 LOST_BURSTS=50 npm test -- tests/nothing-lost.test.ts`. */
const SEED = Number(process.env.LOST_SEED ?? 1)
/**
 * With the defaults there are at most 6 bursts of 100 steps.
 */
const BURSTS = Number(process.env.LOST_BURSTS ?? 6)
const STEPS = 100
/** Unless their number was set, a busy computer starts no further bursts after this time. */
const ENOUGH_MS = process.env.LOST_BURSTS ? Infinity : 14_000
/**
 * Words are numbered from here and must stay within the range of `WORDS`, which has room for
 * 20,992. A word beyond U+9FFF would be reported as lost, because the pattern couldn't match it.
 */
const FIRST_WORD = 0x4e00
const WORDS = /[\u4e00-\u9fff]/g

test('whatever a person, a second window and an agent do in the same folders, every word and file can be found', async () => {
  const began = Date.now()
  const leftEdits = createLeftEdits()
  const openWindows = [await loadFilesWindow(leftEdits), await loadFilesWindow(leftEdits)]
  const provider = await startProvider()
  const app = await openChats(provider)
  const dataHome = path.join(app.home, '.local/share')
  // Trashed files go to a trash inside the test's home, where `lostWords` can read them.
  app.desktop.capabilities.system.trash = async (paths) => {
    for (const at of paths) await moveToLinuxTrash(at, { dataHome, userId: process.getuid?.() ?? 0 })
    return ok()
  }
  const folder = path.join(app.home, 'Docs')
  mkdirSync(folder)
  await app.client.permissions.setFolderLevel({ path: folder, level: 'allow' })
  const chat = await app.newChat('Tidy my notes')
  await app.windows.openNewAppWindow()
  // The window that was just opened is taken to be the last in the list.
  const { client } = await app.load(app.desktop.windows.list().at(-1))
  const log: string[] = []
  const note = (who: string, what: string, ...places: string[]) =>
    void log.push(`${who} ${[what, ...places].join(' ').replaceAll(`${folder}/`, '')}`)
  const windows = [app.client, client].map((each, index) => openWindows[index](each, (what) => note('   ', what)))

  const random = randomFrom(SEED)
  /**
   * What the person and the agent wrote, with the author and the file. Each word is a single character that is used only once, so that no
   * merge can split it. Nobody deletes a word from a text.
   */
  const words = new Map<string, string>()
  let lastWord = FIRST_WORD
  const newWord = (who: string, where: string) => {
    const word = String.fromCodePoint(lastWord++)
    words.set(word, `${who} in ${path.relative(folder, where)}`)
    return word
  }
  const pick = {
    name: (kind: 'file' | 'folder') => random.of(kind === 'file' ? ['a.txt', 'b.txt', 'c.txt', 'plan.txt'] : ['songs', 'old', 'new']),
    // Reads the disk at each call, since others change it between steps. Anything with a dot name
    // on its path below the folder is left out, such as `.go-on-12`. Sorting keeps the order of
    // the directory listing from changing what a seed picks.
    all(isFile: boolean) {
      const shown = readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile() === isFile)
        .map((entry) => path.join(entry.parentPath, entry.name))
      return shown
        .filter(
          (at) =>
            !path
              .relative(folder, at)
              .split('/')
              .some((name) => name.startsWith('.')),
        )
        .toSorted()
    },
    folder: () => random.of([folder, ...pick.all(false)]),
  }

  async function act(who: string, window: FilesWindow) {
    const editors = Array.from(window.editors.values())
    const editor = random.of(editors)
    const kind = random.below(3) ? 'file' : 'folder'
    const thing = random.of(pick.all(kind === 'file'))
    const into = pick.folder()
    // The limits below are cumulative: 0 to 39 types, 40 to 45 closes, 46 to 51 flushes. Cases
    // whose condition fails fall through to a later one, so without an open editor every number
    // below 58 just looks.
    const choice = random.below(100)
    if (choice < 40 && editor) {
      // Lines count from 1. The word goes to the end of the line, after a space or, one time in
      // four, on a new line.
      const line = editor.doc().line(1 + random.below(editor.doc().lines))
      const word = newWord(who, editor.path())
      note(who, `types ${word} in`, editor.path())
      return editor.edit({ from: line.to, insert: random.below(4) ? ` ${word}` : `\n${word}` })
    }
    if (choice < 46 && editor) {
      note(who, 'closes', editor.path())
      return editor.close()
    }
    if (choice < 52 && editor) return editor.flush()
    if (choice < 58) return window.look()
    if (choice < 64) {
      const name = pick.name('file')
      note(who, `makes ${name} in`, into)
      // The word is registered before the call because the content needs it, and removed again if
      // the file can't be added. Otherwise a word that was never written would count as lost. The
      // two `line` rows give the agent's `sed` command something to change.
      const word = newWord(who, path.join(into, name))
      const content = Buffer.from(`${word}\nline\nline\n`).toString('base64')
      return window.client.files.addFile({ folder: into, name, content }).catch(() => words.delete(word))
    }
    if (choice < 66) {
      note(who, 'makes a folder in', into)
      return window.client.files.newFolder({ folder: into })
    }
    if (choice < 70) {
      note(who, 'undoes the last action')
      return window.undo()
    }
    if (choice < 72) {
      const reply = random.of(await window.client.workspace.chats.undoableReplies({ id: chat.id }))
      if (!reply?.back.length) return
      note(who, 'undoes a reply:', ...reply.back.map(({ file }) => file))
      // If nothing can be undone, the reason is given.
      return window.client.workspace.chats.undoReplyFiles({ id: chat.id, messageId: reply.messageId }).catch(() => {})
    }
    // There may be no file or folder of the chosen kind. The steps above don't need one.
    if (!thing) return
    // A folder, or a file when four editors are open, falls through to renaming: 75 opens a file
    // but renames a folder.
    if (choice < 84 && kind === 'file' && editors.length < 4) {
      note(who, 'opens', thing)
      return window.open(thing)
    }
    if (choice < 90) {
      const name = pick.name(kind)
      note(who, `renames to ${name}:`, thing)
      return window.rename(thing, kind, name)
    }
    if (choice < 96) {
      const how = random.of(['keep-both', 'replace', 'skip'] as const)
      const op = random.below(4) ? 'move' : 'copy'
      note(who, `${op} (${how})`, thing, 'into', into)
      return window.place(op, [thing], into, how)
    }
    note(who, 'trashes', thing)
    return window.trash(thing, kind)
  }

  function command(): string {
    // Usually a file that others have open.
    const open = windows.flatMap((window) => Array.from(window.editors.keys())).filter((at) => existsSync(at))
    // Three times in four this is an open file, if there is one. Editors whose file has gone from
    // its path are left out.
    const file = random.of(random.below(4) && open.length ? open : pick.all(true))
    // Half the time the target is the file itself, otherwise a random name that may or may not
    // exist.
    const place = file && random.below(2) ? file : path.join(pick.folder(), pick.name('file'))
    const [from, to] = [random.of(pick.all(false)), path.join(pick.folder(), pick.name('folder'))]
    const word = () => newWord('agent', place)
    // These are functions so that only the command that is picked takes a new word.
    const ofPlace = [
      () => `echo ${word()} >> '${place}'`,
      () => `echo ${word()} > '${place}'`,
      () => `python3 -c "open('${place}', 'a').write('${word()}\\n')"`,
      () => `mkdir -p '${to}'`,
    ]
    const ofFile = [`sed -i 's/line/row/' '${file}'`, `mv '${file}' '${place}'`, `cp '${file}' '${place}'`, `rm '${file}'`]
    const ofFolder = [`mv '${from}' '${to}'`, `rm -r '${from}'`]
    // Commands that need a file or folder join the choice only if one was found, so that no
    // command contains `undefined`.
    return random.of([...ofPlace, ...[...(file ? ofFile : []), ...(from ? ofFolder : [])].map((each) => () => each)])()
  }
  const agent = createAgent(provider, {
    begin: () => chat.say('Go on'),
    ended: () => chat.rest(),
    nextCommand() {
      // One time in three there are three commands. All are made up before the first one runs, so
      // a later one may name a file that an earlier one has moved. The `|| true` keeps such a
      // failure from failing the whole call.
      const next = Array.from({ length: random.below(3) ? 1 : 3 }, command).join('; ')
      note('agent', next)
      return `{ ${next}; } 2>&1 || true`
    },
    // The number is the length of the log. `nextCommand` adds an entry after each call, so the
    // next flag gets another name. A flag that already existed would end the wait at once.
    flag: () => path.join(folder, `.go-on-${log.length}`),
    random,
  })

  // A folder that doesn't exist yet, such as the trash before its first use, counts as empty.
  const textIn = (at: string): string =>
    existsSync(at)
      ? readdirSync(at, { recursive: true, withFileTypes: true })
          .filter((entry) => entry.isFile())
          .map((entry) => readFileSync(path.join(entry.parentPath, entry.name), 'utf8'))
          .join('\n')
      : ''
  const versionsFolders = () =>
    readdirSync(app.home, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isDirectory() && VERSIONS_FOLDERS.some((name) => name === entry.name))
      .map((entry) => path.join(entry.parentPath, entry.name))

  // Kept across bursts: once a word of the agent has been seen in a file, it must be found in
  // every later check too.
  const left = new Set<string>()
  /**
   * Words that are nowhere to be found: not in files, in the trash, in a saved version, in what a reply's Undo names, in an editor whose notice
   * says that it couldn't save, or in a text that a notice offers because it couldn't be merged.
   */
  async function lostWords(): Promise<string[]> {
    const told = windows.flatMap((window) => window.told())
    const kept = Array.from(leftEdits.values()).flatMap((all) => all.filter(({ isFindable }) => isFindable))
    const places = [folder, path.join(dataHome, 'Trash/files'), ...versionsFolders()]
    const replies = await app.client.workspace.chats.undoableReplies({ id: chat.id })
    const named = replies.flatMap(({ back, stay }) => [...back.map(({ copy }) => copy), ...stay.map(({ opens }) => opens)])
    // A path may be undefined, gone or a folder, and then it adds no text.
    const opened = named.map((at) => (at !== undefined && existsSync(at) && statSync(at).isFile() ? readFileSync(at, 'utf8') : ''))
    const inFiles = [...places.map(textIn), ...opened].join('\n')
    // Without any match this is `new Set(null)`, which is empty.
    const found = new Set([inFiles, ...told, JSON.stringify(kept)].join('\n').match(WORDS))
    // The agent overwrites its own words during its turn, and some of its commands fail. Only count the words that it has left in a file.
    for (const word of inFiles.match(WORDS) ?? []) left.add(word)
    // A missing word of a person is always reported, for example as `一 by me in a.txt`. One of the
    // agent's is reported only if an earlier check or this one saw it in a file.
    return Array.from(words).flatMap(([word, by]) =>
      found.has(word) || (by.startsWith('agent') && !left.has(word)) ? [] : [`${word} by ${by}`],
    )
  }

  // The first burst always runs. Later ones start only while there is time, which has no limit if
  // `LOST_BURSTS` is set.
  for (let burst = 0; burst < BURSTS && (!burst || Date.now() - began < ENOUGH_MS); burst++) {
    for (let step = 0; step < STEPS; step++) {
      // Their actions may be refused by then, with a message.
      const [me, other] = windows.map((window, index) => () => act(['me', 'other'][index], window).catch(() => {}))
      // Of 100 numbers, 8 go to the agent, 12 to both windows at the same moment, and 40 to each
      // window alone.
      const who = random.below(100)
      if (who < 8) await agent.act()
      else if (who < 20) await Promise.all([me(), other()])
      else await (who < 60 ? me() : other())
    }
    // The order matters: the agent's turn ends first, then each window looks at the folder and
    // flushes its editors. Text that was only in an editor has then been through a save before the
    // words are counted.
    await agent.end()
    for (const window of windows) {
      await window.look()
      for (const editor of window.editors.values()) await editor.flush()
    }
    expect(await lostWords(), `seed ${SEED}, burst ${burst}:\n${log.join('\n')}`).toEqual([])
  }
  if (process.env.LOST_SEED) process.stderr.write(`seed ${SEED}: ${log.length} steps, ${words.size} words, ${Date.now() - began} ms\n`)
  await app.quit()
  await provider.stop()
}, 600_000)

type Acting = {
  /** Starts a turn. */
  begin: () => Promise<unknown>
  /** Settles when the turn has ended. */
  ended: () => Promise<unknown>
  /**
   * Called once for each step of the agent, and after `flag` if the command is to wait.
   */
  nextCommand: () => string
  /** A file for which a long command waits. */
  flag: () => string
  random: ReturnType<typeof randomFrom>
}

/** An agent that does one thing at a time, with the others acting in between. Some of its commands continue in the background. */
function createAgent(provider: Provider, { begin, ended, flag, nextCommand, random }: Acting) {
  // Hands over a pending request: when one arrives, this promise is fulfilled with the function
  // that replies to it. `answer` can therefore wait for a request that hasn't come yet, or take
  // one that is already there.
  let asked = Promise.withResolvers<(reply: Reply | string) => void>()
  provider.answerWhen(
    ({ body }) => body.tools !== undefined,
    () => new Promise<Reply | string>((resolve) => asked.resolve(resolve)),
  )
  let isAtWork = false
  let waitsFor: string | undefined

  /** Ends the last command, and answers the next request of the turn. */
  async function answer(reply: Reply | string) {
    // Releases the waiting command first, since the next request may not come before that command
    // has ended.
    if (waitsFor !== undefined) writeFileSync(waitsFor, '')
    waitsFor = undefined
    const tell = await asked.promise
    // Renewed before the reply is sent, because the reply can bring the next request. That one
    // would be lost on a promise that is already settled.
    asked = Promise.withResolvers()
    tell(reply)
  }
  async function end() {
    // The turn may already have ended in `act`, and then no request is pending to answer.
    if (!isAtWork) return
    await answer('Done.')
    await ended()
    isAtWork = false
  }
  return {
    end,
    async act() {
      // Within a turn, about one step in twelve ends it instead of running another command.
      if (isAtWork && random.below(12) === 0) return end()
      if (!isAtWork) await begin()
      isAtWork = true
      const isLong = random.below(3) === 0
      const next = isLong ? flag() : undefined
      // A long command first loops until its flag file exists, and only then does its real work.
      const waits = next === undefined ? '' : `while [ ! -e '${next}' ]; do sleep 0.02; done; `
      await answer({ parts: [{ tool: 'bash', input: { command: `${waits}${nextCommand()}`, explanation: 'Tidying' } }] })
      // Set only after `answer`, which releases and clears the previous flag. Set earlier, the new
      // command would be released at once.
      waitsFor = next
      // A short command is over when the next request arrives, which is left for the next `answer`
      // to take. A long one gets 100 ms to start, and then the others act while it waits.
      await (isLong ? wait(100) : asked.promise)
    },
  }
}
