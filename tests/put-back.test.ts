/*
 * Tests in the running app how changes that an agent made to files, projects and memories are
 * undone. Each test prepares a folder in the workspace, scripts the provider's tool calls, sends a
 * message, and waits for the final answer before it uses the undo controls. The results are then
 * mostly read from the disk, because a label alone doesn't prove that a file is back. The app
 * comes from `sharedChatApp`, and the tests use folders with different names.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openNewTab, say } from './app/chat-app.ts'
import { sharedChatApp } from './app/shared-app.ts'

/**
 * One scripted call of the `bash` tool. The commands change real files, which the tests look at
 * afterwards.
 */
const bash = (command: string) => ({ tool: 'bash', input: { command, explanation: 'Change the files' } })

test('a turn’s changes to thirty files are undone with one click, except for what the person changed since', async () => {
  const { app, provider, window } = await sharedChatApp()
  const folder = path.join(app.workspaceFolder, 'Files/Songs')
  mkdirSync(folder, { recursive: true })
  // The numbers have two digits, from "song 01.txt" to "song 30.txt", because the shell commands
  // below spell them that way. The space in the names also tests the quoting.
  const songs = Array.from({ length: 30 }, (_, index) => `song ${String(index + 1).padStart(2, '0')}.txt`)
  const read = (name: string) => readFileSync(path.join(folder, name), 'utf8')
  // The first line contains "old words", which `sed` and `edit_file` look for. The file's name
  // makes each text different, so a file that got another one's content back would be noticed.
  const old = (name: string) => `The old words of ${name}\nSecond line\n`
  for (const name of songs) writeFileSync(path.join(folder, name), old(name))

  // `folder` and this path have to be the same place, as the test prepares and checks the files
  // there.
  const inFolder = (command: string) => bash(`cd "$TESSELWICK_FILES/Songs"\n${command}`)
  const file = (name: string) => path.join(folder, name)
  // After a call that only lists files, each answer changes songs in another way: `sed` 01 to 05,
  // `tee` 06 to 10, `cp` 11 to 15, `mv` 16 to 20, Python 21 to 25 (`range` leaves out 26), and the
  // shell 26 to 28, of which 28 is removed. The file tools change 29 and 30. Together these are
  // the 30 files on the button. The last answer has no tool call, so it ends the turn.
  provider.answer(
    { parts: [inFolder('ls | head -3')] },
    { parts: [inFolder('for n in 01 02 03 04 05; do sed -i s/old/new/ "song $n.txt"; done')] },
    { parts: [inFolder('for n in 06 07 08 09 10; do echo New words | tee "song $n.txt" > /dev/null; done')] },
    { parts: [inFolder('for f in song\\ 1[1-5].txt; do cp "song 01.txt" "$f"; done')] },
    { parts: [inFolder('for n in 16 17 18 19 20; do echo Moved > draft; mv draft "song $n.txt"; done')] },
    { parts: [inFolder(`python3 -c "for n in range(21, 26): open(f'song {n}.txt', 'w').write('By Python')"`)] },
    { parts: [inFolder('echo redirected > "song 26.txt"; echo more >> "song 27.txt"; rm "song 28.txt"')] },
    { parts: [{ tool: 'write_file', input: { filePath: file('song 29.txt'), content: 'Written', explanation: 'Write it' } }] },
    {
      parts: [
        {
          tool: 'edit_file',
          input: { filePath: file('song 30.txt'), oldString: 'old words', newString: 'new words', explanation: 'Change it' },
        },
      ],
    },
    `All thirty are new.\n\n\`\`\`files\n${file('song 01.txt')}\n${file('song 02.txt')}\n\`\`\``,
  )
  await say(window, 'Write new words for all songs')
  await window.getByRole('region', { name: 'Messages' }).getByText('All thirty are new.').waitFor({ timeout: 120_000 })
  const undo = window.getByRole('button', { name: 'Undo 30 files' }).first()
  await undo.waitFor({ timeout: 30_000 })
  // Makes sure that each song was really changed, or the undo would prove nothing. Song 28 doesn't
  // exist now, so `existsSync` has to come before `read`, which would throw.
  expect(songs.filter((name) => existsSync(file(name)) && read(name) === old(name))).toEqual([])

  // Written after the turn has ended, so this is the person's change. It takes song 03 out of the
  // undo, and the 30 files become 29.
  writeFileSync(file('song 03.txt'), 'My own words')
  await undo.click()
  const list = window.getByRole('dialog', { name: 'Undo changes to files' })
  await expect.poll(() => list.textContent()).toContain('Changed since: song 03.txt')
  // A space that is typed on opens no file.
  await window.keyboard.press('Space')
  await list.getByRole('button', { name: 'Undo 29 files' }).click()
  await window.getByText(/^Put back song/).waitFor({ timeout: 60_000 })
  // `read` throws for a missing file, so this also proves that the removed song 28 is back.
  expect(songs.filter((name) => read(name) !== old(name))).toEqual(['song 03.txt'])
  expect(read('song 03.txt')).toBe('My own words')
  // What stays isn't undone.
  await window.getByRole('button', { name: 'Changed since', exact: true }).waitFor()
})

test('what a program did can be undone without what the person did meanwhile', async () => {
  const { app, provider, window } = await sharedChatApp()
  const folder = path.join(app.workspaceFolder, 'Files/Trip')
  const read = (name: string) => readFileSync(path.join(folder, name), 'utf8')
  // Sorted, because the order in which a folder is read isn't guaranteed.
  const names = (name: string) => readdirSync(path.join(folder, name)).toSorted()
  for (const name of ['photos', 'letters', 'notes']) mkdirSync(path.join(folder, name), { recursive: true })
  // These 300 photos and the 5 letters that the program writes make the 305 files on the button
  // below.
  for (let number = 0; number < 300; number++) writeFileSync(path.join(folder, `photos/${number}.jpg`), `Photo ${number}`)
  const notes = ['1.txt', '2.txt', '3.txt']
  for (const name of notes) writeFileSync(path.join(folder, 'notes', name), 'An old note')
  const photos = names('photos')
  // `os.listdir` returns the full list before the first photo is renamed, so no photo is renamed
  // twice. The last line keeps the program running while at least one of the notes still has its
  // old text. That gives the person time to write during the command.
  const program = [
    'import os, time',
    `for name in os.listdir('photos'): os.rename(f'photos/{name}', f'photos/trip {name}')`,
    `for number in range(5): open(f'letters/{number}.txt', 'w').write('Dear friend')`,
    `while any(open(f'notes/{name}').read() == 'An old note' for name in os.listdir('notes')): time.sleep(0.1)`,
  ]
  writeFileSync(path.join(folder, 'sort.py'), program.join('\n'))
  provider.answer({ parts: [bash('cd "$TESSELWICK_FILES/Trip"\npython3 sort.py')] }, 'All is sorted.')
  await say(window, 'Sort the photos')
  // The letters are written after the photos are renamed. Five of them mean that the renaming is
  // over and the program has reached its last steps, but it can't end before the notes change.
  await expect.poll(() => names('letters').length, { timeout: 60_000 }).toBe(5)
  for (const name of notes) writeFileSync(path.join(folder, 'notes', name), 'My own words')
  await window.getByRole('region', { name: 'Messages' }).getByText('All is sorted.').waitFor({ timeout: 60_000 })

  // What the person has done isn't in the list.
  await window.getByRole('button', { name: 'Undo 305 files' }).click()
  // With the three notes, the count would be 308. It stays at 305 although they changed while the
  // command was running.
  const list = window.getByRole('dialog', { name: 'Undo changes to files' })
  await list.getByRole('button', { name: 'Undo 305 files' }).press('Enter')
  await window.getByRole('button', { name: 'Changes undone' }).waitFor({ timeout: 60_000 })
  // Compares only names: "trip 7.jpg" has to be "7.jpg" again, and no photo may be left under its
  // new name.
  expect(names('photos')).toEqual(photos)
  // The letters were new, so undoing removes them. The notes keep the person's words.
  expect([names('letters').length, ...notes.map((name) => read(`notes/${name}`))]).toEqual([0, ...notes.map(() => 'My own words')])
})

test('what a reply moved, renamed and created can be undone by keyboard, and the agent is told', async () => {
  const { app, provider, window } = await sharedChatApp()
  const folder = path.join(app.workspaceFolder, 'Files/Choir')
  // The recursive list includes folders, so an empty "sorted" or "lieder" that was left behind
  // would make the comparison at the end fail.
  const names = () => readdirSync(folder, { recursive: true }).map(String).toSorted()
  mkdirSync(path.join(folder, 'songs'), { recursive: true })
  for (const name of ['plan.txt', 'songs/one.txt', 'songs/two.txt']) writeFileSync(path.join(folder, name), `The words of ${name}`)
  const before = names()
  // One command renames a folder with files in it, moves a file into a new folder, and creates a
  // file there, so undoing has to put back names and places as well as remove what is new.
  provider.answer(
    { parts: [bash('cd "$TESSELWICK_FILES/Choir"\nmv songs lieder; mkdir sorted; mv plan.txt sorted/; echo List > sorted/list.txt')] },
    'All is sorted.',
  )
  await say(window, 'Sort the folder')
  await window.getByRole('region', { name: 'Messages' }).getByText('All is sorted.').waitFor({ timeout: 60_000 })
  const undo = window.getByRole('button', { name: 'Undo 3 items' })
  // The button is visible without hovering.
  await window.mouse.move(0, 0)
  await undo.waitFor({ timeout: 30_000 })
  await undo.press('Enter')
  const list = window.getByRole('dialog', { name: 'Undo changes to files' })
  // What the reply created has no earlier state to return to, so the list has to say where it
  // goes.
  await list.getByText(/New: goes to the/).waitFor()
  await list.getByRole('button', { name: 'Undo 3 items' }).press('Enter')
  await window.getByRole('button', { name: 'Changes undone' }).waitFor({ timeout: 30_000 })
  expect(names()).toEqual(before)
  // The undo itself is a click and not a message. A second message is needed to see what the agent
  // is told about it.
  provider.answer('I see.')
  await say(window, 'What is in the folder now?')
  await window.getByRole('region', { name: 'Messages' }).getByText('I see.').waitFor({ timeout: 60_000 })
  // The request is searched as a whole, so the test doesn't depend on where in the body the app
  // puts the note.
  expect(JSON.stringify(provider.requests.at(-1))).toContain('The user clicked Undo on your earlier changes to files')
})

test('two chats’ sortings of the same notes can both be undone, also if Undo was first pressed for the older one', async () => {
  const { app, provider, window } = await sharedChatApp()
  const folder = path.join(app.workspaceFolder, 'Files/Office')
  mkdirSync(path.join(folder, '2025'), { recursive: true })
  for (const name of ['1.md', '2.md']) writeFileSync(path.join(folder, '2025', name), `The words of ${name}`)
  // A locator is looked up again at each use, so after a change of tabs it finds the messages of
  // the chat that is shown then.
  const messages = window.getByRole('region', { name: 'Messages' })
  const sort = async (command: string, answer: string) => {
    provider.answer({ parts: [bash(`cd "$TESSELWICK_FILES/Office"\n${command}`)] }, answer)
    await say(window, 'Sort the notes')
    await messages.getByText(answer).waitFor({ timeout: 60_000 })
    // The answer can appear before the button does. Waiting for both makes sure that the changes
    // can be undone before the next chat moves the same files.
    await window.getByRole('button', { name: /^Undo \d/ }).waitFor({ timeout: 30_000 })
  }
  // `then` is the name of the button that has to appear after the undo. It tells apart an undo
  // that worked from one that found the files gone.
  const undo = async (then: string) => {
    await window.getByRole('button', { name: /^Undo \d/ }).click({ timeout: 30_000 })
    const list = window.getByRole('dialog', { name: 'Undo changes to files' })
    await list.getByRole('button', { name: /^Undo \d/ }).click()
    await window.getByRole('button', { name: then, exact: true }).waitFor({ timeout: 30_000 })
  }
  // The first chat moves the notes from "2025" to "Zoe" and adds a line to each, so undoing it
  // concerns both the place and the content.
  await sort('mkdir Zoe && mv 2025/* Zoe && for each in Zoe/*; do echo Customer: Zoe >> $each; done', 'Sorted by customer.')
  await openNewTab(window)
  // The second chat moves the same notes on to "years" and removes "Zoe". The files are then no
  // longer where the first chat left them.
  await sort('mkdir years && mv Zoe/* years && rmdir Zoe', 'Sorted by year.')
  await window.keyboard.press('Control+Shift+Tab')
  await messages.getByText('Sorted by customer.').waitFor()
  // Pressed too early on purpose: the notes are in "years" now. This attempt must not spoil the
  // later one.
  await undo('Moved or removed since')
  await window.keyboard.press('Control+Tab')
  await messages.getByText('Sorted by year.').waitFor()
  // Undoing the newer move brings the notes back to "Zoe", which is the state that the older undo
  // needs.
  await undo('Changes undone')
  await window.keyboard.press('Control+Shift+Tab')
  await messages.getByText('Sorted by customer.').waitFor()
  await undo('Changes undone')
  // Both new folders have to be gone and the notes back in "2025". Only names are compared here,
  // not the added lines.
  expect(readdirSync(folder, { recursive: true }).map(String).toSorted()).toEqual(['2025', '2025/1.md', '2025/2.md'])
})

test('if nothing can be undone, the button and its list say why', async () => {
  const { app, provider, window } = await sharedChatApp()
  const folder = path.join(app.workspaceFolder, 'Files/Films')
  mkdirSync(folder, { recursive: true })
  // The name was written by an old program, and is no text.
  writeFileSync(Buffer.from(`${folder}/caf\xE9`, 'latin1'), 'A film')
  // `os.listdir` gets a path in bytes and returns names in bytes, so the program can remove the
  // file without decoding its name.
  provider.answer(
    { parts: [bash(`cd "$TESSELWICK_FILES/Films" && python3 -c "import os; [os.remove(each) for each in os.listdir(b'.')]"`)] },
    'It is gone.',
  )
  await say(window, 'Clean up')
  await window.getByRole('region', { name: 'Messages' }).getByText('It is gone.').waitFor({ timeout: 60_000 })
  // The same words have to be on the button and in the list that it opens.
  const why = 'Changed by a program, so no copy was kept'
  await window.getByRole('button', { name: why }).click({ timeout: 30_000 })
  const list = window.getByRole('dialog', { name: 'Undo changes to files' })
  await list.getByText(why).waitFor()
  // `count` doesn't wait, so the text is awaited first. No button at all means that the list
  // doesn't offer an undo that can't work.
  expect(await list.getByRole('button').count()).toBe(0)
})

test('an earlier version of a file can be read next to the current one, and restored', async () => {
  const { app, provider, window } = await sharedChatApp()
  const folder = path.join(app.workspaceFolder, 'Files/Tour')
  mkdirSync(folder, { recursive: true })
  const plan = path.join(folder, 'plan.txt')
  writeFileSync(plan, 'We leave on Monday\n')
  // The words end up in single quotes for Python, inside double quotes for the shell, so they must
  // not contain either. No line break is written at the end, unlike in the first version.
  const write = (words: string) => bash(`cd "$TESSELWICK_FILES/Tour"; python3 -c "open('plan.txt','w').write('${words}')"`)
  // The answer names the file in a `files` block, after which the test expects a button for its
  // versions.
  const handOver = (words: string) => `${words}\n\n\`\`\`files\n${plan}\n\`\`\``
  provider.answer({ parts: [write('We leave on Tuesday')] }, handOver('It is Tuesday now.'))
  await say(window, 'Leave on Tuesday')
  await window.getByRole('region', { name: 'Messages' }).getByText('It is Tuesday now.').waitFor({ timeout: 60_000 })
  // The text from before the chat is version 1, and the agent's change makes version 2.
  const versions = window.getByRole('button', { name: 'Version 2, show all' })
  await versions.waitFor({ timeout: 30_000 })
  await versions.focus()
  await window.keyboard.press('Enter')
  await window.getByText('Before this chat changed it').waitFor()
  await window.getByRole('button', { name: /Before this chat changed it/ }).press('Enter')

  const row = window.locator('[data-version-row]')
  await row.getByRole('button', { name: 'Restore' }).waitFor()
  const over = window.locator('[data-version-over]')
  await over.getByText('We leave on Monday').waitFor()
  const along = window.getByRole('group', { name: 'Sent with the message' })
  // The opened version goes along with the next message. The name and "v1" are separate elements,
  // and `textContent` joins them without a space.
  await expect.poll(() => along.textContent()).toBe('plan.txtv1')

  // Another program gets a copy, which it can only save elsewhere.
  const opened = path.join(app.home, 'opened.txt')
  mkdirSync(path.join(app.home, 'bin'), { recursive: true })
  // Takes the place of the system's `xdg-open` and writes down the path and permissions of the
  // file it is given. The mode makes the script executable.
  writeFileSync(path.join(app.home, 'bin/xdg-open'), `#!/bin/sh\nstat -c '%n %A' "$1" > '${opened}'`, { mode: 0o755 })
  await row.getByRole('button', { name: 'Actions for plan.txt' }).press('Enter')
  await window.getByRole('menuitem', { name: /^Open in/ }).press('Enter')
  // The shell creates the file before `stat` has written to it, so it can be missing or empty at
  // first, and the check is repeated. "-r--r--r--" means that nobody has the right to write to the
  // copy.
  await expect.poll(() => existsSync(opened) && readFileSync(opened, 'utf8')).toMatch(/\/plan\.txt -r--r--r--\n$/)
  await row.getByRole('button', { name: 'Next to the current file' }).press('Enter')
  await window.getByText('As it is now').waitFor()
  await expect.poll(() => window.getByText('We leave on Tuesday').first().isVisible()).toBe(true)
  // The rest has to work in a narrow window too.
  await window.setViewportSize({ width: 760, height: 700 })
  await row.getByRole('button', { name: 'Restore' }).press('Enter')
  await window.getByText('Restored v1').waitFor()
  expect(readFileSync(plan, 'utf8')).toBe('We leave on Monday\n')
  await window.getByRole('button', { name: 'Undo', exact: true }).press('Enter')
  await window.getByText('Undone').waitFor()
  // Undoing the restore brings back the agent's text exactly, which has no line break at the end.
  expect(readFileSync(plan, 'utf8')).toBe('We leave on Tuesday')
})

test('a project and a memory that an agent created are each removed with one click', async () => {
  const { app, provider, window } = await sharedChatApp()
  mkdirSync(path.join(app.workspaceFolder, 'Memory'), { recursive: true })
  // This memory exists before the turn, so that the undo has something to bring back besides what
  // it removes.
  writeFileSync(path.join(app.workspaceFolder, 'Memory/cars.md'), 'Drives everywhere.\n')
  // The first command creates the project folder and also deletes the existing memory. The second
  // saves a new memory through the app's own command. Both happen in one turn, but they are shown
  // on separate cards.
  provider.answer(
    { parts: [bash('cd "$TESSELWICK_FILES/.." && mkdir Projects/Trips && rm Memory/*')] },
    { parts: [bash(`tesselwick memory save trains <<'EOF'\nTakes the train where there is one.\nEOF`)] },
    'Both are there.',
  )
  await say(window, 'Make a project for trips, and remember that I take trains')
  await window.getByRole('region', { name: 'Messages' }).getByText('Both are there.').waitFor({ timeout: 60_000 })
  const memories = window.locator('[data-slot=memory-changes]')
  const projects = window.locator('[data-slot=project-changes]')
  await memories.waitFor()
  await projects.waitFor()
  // Each wait looks only inside its own card, so "Undone" on the first card can't pass for the
  // second.
  for (const card of [memories, projects]) {
    await card.getByRole('button', { name: 'Undo' }).press('Enter')
    await card.getByText('Undone').waitFor()
  }
  expect(existsSync(path.join(app.workspaceFolder, 'Memory/trains.md'))).toBe(false)
  // One click undoes both changes to the memories: "trains" is gone and "cars" is back with its
  // old text.
  expect(readFileSync(path.join(app.workspaceFolder, 'Memory/cars.md'), 'utf8')).toBe('Drives everywhere.\n')
  // "detached" waits until the project's button is no longer in the page, because the navigation
  // may update a little later than the card.
  await window.getByRole('navigation', { name: 'Places' }).getByRole('button', { name: 'Trips' }).waitFor({ state: 'detached' })
})
