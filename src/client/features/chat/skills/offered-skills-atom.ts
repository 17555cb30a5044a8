import { atom } from 'jotai'
import type { ComposerSkill } from '../composer/slash-menu/entries.ts'

/** The skills that the window's composers offer. Empty until they have loaded. */
export const offeredSkillsAtom = atom<readonly ComposerSkill[]>([])
