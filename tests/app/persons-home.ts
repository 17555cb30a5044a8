import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** Where people's own programs are. Installers of tools put these folders on the `PATH`. */
const PROGRAMS = ['bin', '.local/bin', '.cargo/bin', '.npm-global/bin', '.deno/bin']

const FILES = {
  '.gitconfig': '[user]\n\tname = Sam Person\n\temail = sam@example.com\n[core]\n\texcludesFile = ~/.gitignore_global\n',
  '.gitignore_global': '.DS_Store\n*.swp\n',
  '.config/git/ignore': '.idea/\n',
  '.npmrc': 'prefix=${HOME}/.npm-global\nfund=false\n',
  '.ssh/config': 'Host garden\n\tHostName garden.example\n\tUser sam\n',
  // A test can put a stand-in for a program of the desktop into the home's `bin`.
  '.profile': `PATH="${PROGRAMS.map((folder) => `$HOME/${folder}`).join(':')}:$PATH"\n`,
}

/**
 * Gives a home what people have in theirs, so that a test or benchmark of the app also pays what it costs them. Files that are there stay.
 * Returns the environment of a session in it.
 */
export function furnishHome(home: string): { HOME: string; PATH: string } {
  for (const [name, text] of Object.entries(FILES)) {
    const file = path.join(home, name)
    mkdirSync(path.dirname(file), { recursive: true })
    if (!existsSync(file)) writeFileSync(file, text)
  }
  const programs = PROGRAMS.map((folder) => path.join(home, folder))
  for (const folder of programs.slice(1)) mkdirSync(folder, { recursive: true })
  return { HOME: home, PATH: [...programs, process.env.PATH].join(path.delimiter) }
}
