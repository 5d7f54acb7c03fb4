import { useEffect, useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import type { Fido2Device, GeneratedFido2Key, PinStatus } from '@/bridge/commands.gen'
import { lacksAlgorithm, meansWrongPin } from '@/bridge/failure-texts'

import { pinFault } from './pin'
import { sameAccount } from '../records/records'
import { createEntry, type Entry } from '../records/vault-store'

export interface SecurityKeyDraft {
  /** Empty for the first security key that is found. */
  devicePath: string
  keyType: 'sk-ed25519' | 'sk-ecdsa'
  verifyRequired: boolean
  resident: boolean
  pin: string
}

type Step =
  | { name: 'form'; error?: string; pinError?: string }
  | { name: 'touch' }
  | { name: 'storing'; key: GeneratedFido2Key }
  | { name: 'not stored'; key: GeneratedFido2Key; error: string }
  | { name: 'done'; key: GeneratedFido2Key }

interface Attached {
  devices: Fido2Device[]
  device?: Fido2Device
  pinStatus?: PinStatus
  failure?: string
}

const lookAgainAfter = 2000
/** For so long after a PIN the back end refuses another one. */
const restAfterPin = 2000

async function lookForKeys(devicePath: string): Promise<Attached> {
  const found: Attached = { devices: [] }
  try {
    found.devices = await callCommand('fido2_list_devices')
    found.device = found.devices.find(({ path }) => path === devicePath) ?? found.devices[0]
    if (found.device)
      found.pinStatus = await callCommand('fido2_check_pin_required', { devicePath: found.device.path })
  } catch (failure) {
    found.failure = errorText(failure)
  }
  return found
}

/** Looks for security keys whenever it becomes active, and goes on until one answers. */
function useAttachedKeys(isActive: boolean, devicePath: string) {
  const [attached, setAttached] = useState<Attached>()
  useEffect(() => {
    let isWanted = isActive
    let timer: ReturnType<typeof setTimeout> | undefined
    const look = async () => {
      const found = await lookForKeys(devicePath)
      if (!isWanted) return
      setAttached(found)
      if (!found.pinStatus) timer = setTimeout(look, lookAgainAfter)
    }
    if (isWanted) void look()
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [isActive, devicePath])
  return attached
}

/** The way from a plugged-in security key to an entry of the vault. */
export function useNewSecurityKey(
  isChosen: boolean,
  label: string,
  vault: string | null,
  onAdded: (entry: Entry) => void,
) {
  const [draft, setDraft] = useState<SecurityKeyDraft>({
    devicePath: '',
    keyType: 'sk-ed25519',
    verifyRequired: false,
    resident: false,
    pin: '',
  })
  const [step, setStep] = useState<Step>({ name: 'form' })
  const [isResting, setResting] = useState(false)
  const attached = useAttachedKeys(isChosen && step.name === 'form', draft.devicePath)
  const { device, pinStatus } = attached ?? {}
  const change = (part: Partial<SecurityKeyDraft>) => setDraft(draft => ({ ...draft, ...part }))
  const comment = label.trim() || undefined
  // Until the key that was picked has answered, a PIN would go to the one before it.
  const isSettled =
    device?.path === draft.devicePath || !attached?.devices.some(({ path }) => path === draft.devicePath)
  const isReady = step.name === 'form' && pinStatus !== undefined && isSettled && !isResting

  // A PIN belongs to one key: on another it would only cost a try.
  useEffect(() => change({ pin: '' }), [device?.path])

  const store = async (key: GeneratedFido2Key) => {
    setStep({ name: 'storing', key })
    const { applicationId: _id, isResident: _resident, ...members } = key
    try {
      onAdded(
        await createEntry(
          'ssh-key',
          { ...members, label: comment ?? (key.deviceInfo.name || 'Security key'), comment },
          { teamId: vault },
        ),
      )
      setStep({ name: 'done', key })
    } catch (failure) {
      setStep({ name: 'not stored', key, error: errorText(failure) })
    }
  }

  const refused = (error: string): Step => {
    if (meansWrongPin(error)) {
      change({ pin: '' })
      return { name: 'form', pinError: error }
    }
    if (draft.keyType !== 'sk-ed25519' || !lacksAlgorithm(error)) return { name: 'form', error }
    change({ keyType: 'sk-ecdsa' })
    return {
      name: 'form',
      error: "This security key can't make Ed25519 keys. ECDSA is chosen now: try again.",
    }
  }

  const generate = async () => {
    if (!isReady || !device) return
    const pin = pinStatus.pinSet ? draft.pin : null
    if (pin !== null && pinFault(pin)) return setStep({ name: 'form', pinError: pinFault(pin) })
    const options = {
      devicePath: device.path,
      keyType: draft.keyType,
      verifyRequired: draft.verifyRequired && pinStatus.pinSet,
      resident: draft.resident && device.supportsResidentKeys,
      comment,
      pin,
    }
    setStep({ name: 'touch' })
    try {
      const key = await sameAccount('making a security key', () =>
        callCommand('fido2_generate_key', { options }),
      )
      change({ pin: '' })
      await store(key)
    } catch (failure) {
      setStep(refused(errorText(failure)))
      if (pin === null) return
      setResting(true)
      setTimeout(() => setResting(false), restAfterPin)
    }
  }

  const submit = () => (step.name === 'not stored' ? store(step.key) : generate())

  return { step, attached, draft, change, isReady, submit }
}

export type NewSecurityKey = ReturnType<typeof useNewSecurityKey>
