import { createHash } from 'node:crypto'
import { MANAGED_PYTHON_VERSION } from '../../../shell/environment/python-tools-env.ts'

type BasePackage = {
  requirement: string
  /** One of its modules. It has to load before any chat gets the package. */
  smoke: string
}

/** What agents need most often for work with data and documents. */
export const PYTHON_BASE_SPEC: readonly BasePackage[] = [
  { requirement: 'beautifulsoup4', smoke: 'bs4' },
  { requirement: 'lxml', smoke: 'lxml.etree' },
  { requirement: 'matplotlib', smoke: 'matplotlib.pyplot' },
  { requirement: 'numpy', smoke: 'numpy' },
  { requirement: 'openpyxl', smoke: 'openpyxl' },
  { requirement: 'pandas', smoke: 'pandas' },
  { requirement: 'pillow', smoke: 'PIL.Image' },
  { requirement: 'pypdf', smoke: 'pypdf' },
  { requirement: 'pypdfium2', smoke: 'pypdfium2' },
  { requirement: 'python-docx', smoke: 'docx' },
  { requirement: 'python-pptx', smoke: 'pptx' },
  { requirement: 'requests', smoke: 'requests' },
]

/** Increase it when sets are to be installed differently from the existing ones. */
const BASE_FORMAT = 1

const NAME_LENGTH = 32
export const SET_NAME = new RegExp(`^[0-9a-f]{${NAME_LENGTH}}$`)

function hashOf(...texts: string[]): string {
  return createHash('sha256').update(JSON.stringify(texts)).digest('hex').slice(0, NAME_LENGTH)
}

export const specText = (): string => PYTHON_BASE_SPEC.map(({ requirement }) => `${requirement}\n`).join('')
export const specHash = (): string => hashOf(specText())

/** The same versions for the same Python give the same name. */
export const setNameOf = (pins: string): string => hashOf(String(BASE_FORMAT), MANAGED_PYTHON_VERSION, pins)
