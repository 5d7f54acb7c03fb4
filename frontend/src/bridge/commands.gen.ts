export interface Commands {
  generate_random_bytes: { args: { length: number }; answer: number[] }
  system_os_label: { args: {}; answer: string }
}

export interface Events {
  'deep-link://new-url': string[]
}
