/*
 * Opens an app-wide modal from anywhere; its state is true or null.
 */
import { getDefaultStore } from 'jotai'
import { ostrelModalAtom } from './ostrel-modal.ts'

export const clearBrowsingDataModalAtom = ostrelModalAtom<true>()

export const openClearBrowsingData = (): void => getDefaultStore().set(clearBrowsingDataModalAtom, true)
