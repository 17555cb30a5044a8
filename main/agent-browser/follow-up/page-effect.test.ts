/*
 * Runs command lines through the four page-effect functions together and compares their answers as
 * one string, so a row shows how a command is classified and what follows from it.
 */
import { expect, test } from 'vitest'
import { pageEffect, readsLiveRegionsFirst, showsPageText, staysOnPage } from './page-effect.ts'

// The second column starts with the effect. "leaves" means the change leads to another page,
// "asks" that live regions are read beforehand, and "text" that a read shows page text.
test.each([
  ['', 'none'],
  ['open https://a.example', 'changes leaves'],
  ['back', 'changes leaves'],
  ['click @e1', 'changes asks'],
  ['--json press Enter', 'changes asks'],
  ['fill @e1 click', 'none'],
  ['hover @e1', 'none'],
  ['tab', 'none'],
  ['tab list --json', 'none'],
  ['tab new', 'changes leaves'],
  ['tab t2', 'changes leaves'],
  ['tab close', 'changes leaves'],
  ['dialog', 'none'],
  ['dialog status', 'none'],
  // While a dialog is open, the page doesn't respond.
  ['dialog accept Ada', 'changes'],
  ['find role button click --name Save', 'changes asks'],
  ['find label Email fill a@b.example', 'none'],
  ['get url', 'none'],
  ['get title', 'none'],
  ['get', 'reads'],
  ['get value @e1', 'reads'],
  ['get text @e1', 'reads text'],
  ['get html body', 'reads text'],
  ['snapshot', 'reads text'],
  ['snapshot -i -c', 'reads'],
  ['snapshot --interactive', 'reads'],
  ['screenshot a.png', 'reads text'],
  ['wait --text Done', 'none'],
])('`agent-browser %s`: %s', (command, told) => {
  // Splitting an empty command gives one empty word, which the filter removes so that the first
  // row passes no arguments.
  const args = command.split(' ').filter(Boolean)
  const effect = pageEffect(args)
  // "asks" is also checked for commands without effect, so a needless reading beforehand would
  // fail their row.
  const more = {
    changes: [!staysOnPage(args) && 'leaves', readsLiveRegionsFirst(args) && 'asks'],
    reads: [showsPageText(args) && 'text'],
    none: [readsLiveRegionsFirst(args) && 'asks'],
  }[effect]
  expect([effect, ...more].filter(Boolean).join(' ')).toBe(told)
})
