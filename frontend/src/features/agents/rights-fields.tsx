import { Plus, X } from 'lucide-react'

import { Button, IconButton } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { ErrorLine } from '@/ui/error-line'
import { Field, FieldGroup, TextInput } from '@/ui/field'
import { Segments } from '@/ui/segments'

import { listLook } from './lines'
import { commandLevels, fileLevels, type Rights } from './words'

const optionsOf = <T extends string>(names: Record<T, string>) =>
  Object.entries<string>(names).map(([value, label]) => ({ value: value as T, label }))

const commandHints: Record<Rights['commands'], string> = {
  ask: 'You read each command before it runs.',
  allowlist: 'Commands that match a rule run without a question.',
  full: 'Agents run any command without asking. That also reaches every file of this user.',
}

export const withRule = (rights: Rights, rule: string): Rights => ({
  ...rights,
  rules: [...new Set([...rights.rules, rule])],
})

/** The rule that is being typed. */
export interface RuleField {
  text: string
  error: string
  onChange: (text: string) => void
  onAdd: () => void
}

export function RightsFields({
  rights,
  onChange,
  ruleField,
  suggested,
  refusalOf,
}: {
  rights: Rights
  onChange: (rights: Rights) => void
  ruleField: RuleField
  suggested: readonly string[]
  refusalOf: (rule: string) => string | undefined
}) {
  const { commands, rules, files, filesAsRoot } = rights
  const change = (part: Partial<Rights>) => onChange({ ...rights, ...part })
  return (
    <>
      <FieldGroup label="Commands">
        <Segments
          label="Commands"
          value={commands}
          onChange={commands => change({ commands })}
          options={optionsOf(commandLevels)}
        />
        <p className="text-sm text-muted-foreground">{commandHints[commands]}</p>
      </FieldGroup>
      {commands === 'allowlist' && (
        <div className="flex flex-col gap-2">
          <Field
            label="Rule"
            hint="A * as the last word stands for any arguments, also for those that write files or run programs."
            error={ruleField.error}
          >
            <div className="flex gap-2">
              <TextInput
                className="font-terminal"
                placeholder="lsblk *"
                value={ruleField.text}
                onChange={event => ruleField.onChange(event.target.value)}
                onKeyDown={event => {
                  if (event.key !== 'Enter' || !ruleField.text) return
                  event.preventDefault()
                  ruleField.onAdd()
                }}
              />
              <Button onClick={ruleField.onAdd}>Add</Button>
            </div>
          </Field>
          {rules.length > 0 && (
            <ul aria-label="Rules" className={listLook}>
              {rules.map(rule => (
                <li key={rule} className="pl-2">
                  <div className="flex items-center gap-2">
                    <code className="grow font-terminal wrap-anywhere select-text">{rule}</code>
                    <IconButton
                      label={`Remove ${rule}`}
                      icon={X}
                      onClick={() => change({ rules: rules.filter(other => other !== rule) })}
                    />
                  </div>
                  <ErrorLine>{refusalOf(rule)}</ErrorLine>
                </li>
              ))}
            </ul>
          )}
          <div role="group" aria-label="Suggested rules" className="flex flex-wrap gap-1">
            {suggested.map(rule => (
              // The button of a rule stays when the rule was added, so that it keeps the focus.
              <button
                key={rule}
                type="button"
                aria-disabled={rules.includes(rule)}
                className="flex h-6 items-center gap-1 rounded-full border border-input pr-2 pl-1.5 font-terminal text-sm hover:bg-accent aria-disabled:opacity-50"
                onClick={() => onChange(withRule(rights, rule))}
              >
                <Plus size={12} aria-hidden />
                {rule}
              </button>
            ))}
          </div>
        </div>
      )}
      <FieldGroup label="Files">
        <Segments
          label="Files"
          value={files}
          onChange={files => change({ files, filesAsRoot: filesAsRoot && files !== 'none' })}
          options={optionsOf(fileLevels)}
        />
        <div className="pt-1">
          <Checkbox
            checked={filesAsRoot}
            disabled={files === 'none'}
            onChange={filesAsRoot => change({ filesAsRoot })}
          >
            Also as root
          </Checkbox>
        </div>
      </FieldGroup>
    </>
  )
}
