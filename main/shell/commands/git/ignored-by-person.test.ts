import { symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openRepositories } from './person-repositories.fixture.ts'

test('an agent’s git leaves out what the person’s own git ignores, and can’t change the list', async () => {
  const { code, disk, git, run } = await openRepositories()
  const repository = `${code}/one`
  const make = () => ['.envrc', '.idea/a.xml', 'new.txt'].forEach((name) => disk.write(`${repository}/${name}`, name))

  // In the default place, and as scripts find git by its name.
  disk.write(disk.at('.config/git/ignore'), '.envrc\n.idea/\n')
  make()
  expect(git(repository, 'status', '--short')).toBe('?? new.txt')
  expect((await run('cd one; git status --short')).stdout).toBe('?? new.txt\n')
  expect((await run(`cd one; python3 -c 'import os; os.system("git status --short")'`)).stdout).toBe('?? new.txt\n')
  expect((await run('cd one; git clean -fdq; git add -A; git status --short; ls -A')).stdout).toBe('.envrc\n.git\n.idea\na.txt\n')
  await run('echo > ~/.config/git/ignore')
  expect(disk.read(disk.at('.config/git/ignore'))).toBe('.envrc\n.idea/\n')

  // Named in settings that include others, and kept in a hidden folder behind a link.
  disk.write(disk.at('.gitconfig'), '[include]\n\tpath = .dotfiles/more\n')
  disk.write(disk.at('.dotfiles/more'), '[core]\n\texcludesFile = ~/.gitignore_all\n')
  disk.write(disk.at('.dotfiles/list'), 'new.txt\n')
  disk.write(disk.at('.dotfiles/other'), 'private')
  symlinkSync('.dotfiles/list', disk.at('.gitignore_all'))
  make()
  expect(git(repository, 'status', '--short')).toBe('?? .envrc\n?? .idea/')
  const listed = await run(`cd one; python3 -c 'import os; os.system("git status --short; cat ~/.dotfiles/other")'`)
  expect(listed.stdout).toBe('?? .envrc\n?? .idea/\n')

  // A missing list breaks nothing.
  disk.write(disk.at('.dotfiles/more'), '[core]\n\texcludesFile = ~/gone\n')
  disk.write(disk.at('.gitconfig'), '[core]\n\texcludesFile = ~/gone\n')
  expect(await run('cd one; git status --short')).toMatchObject({ exitCode: 0, stderr: '', stdout: '?? .envrc\n?? .idea/\n?? new.txt\n' })
})
