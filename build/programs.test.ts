import { expect, test } from 'vitest'
import { installCommand } from './programs.ts'

test.each([
  [['chromium'], 'linux', 'debian', false, 'sudo apt-get install chromium'],
  [['xvfb', 'git'], 'linux', 'ubuntu', true, 'apt-get install xvfb git'],
  [['chromium', 'git'], 'linux', 'ubuntu', false, 'sudo apt-get install ./google-chrome-stable_current_amd64.deb git'],
  [['chromium'], 'linux', 'fedora', false, 'sudo dnf install chromium'],
  [['chromium'], 'darwin', '', false, 'brew install --cask google-chrome'],
] as const)('who misses %s on %s %s is told the command', (missing, platform, distribution, isRoot, command) => {
  expect(installCommand([...missing], { platform, distribution, isRoot })).toMatch(command)
})
