import { printSheet } from './print-sheet.ts'

/** The test prints something and measures the sheet. */
Object.assign(window, { printSheet })

export const Printer = () => <main>Printer</main>
