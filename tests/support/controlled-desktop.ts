// A practice desktop where the app can read and press the controls of other programs. Tests use a form in such a
// program.
import { spawn } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import { makeFolder } from './folders.ts';
import { hasPracticeDesktop, startPracticeDesktop } from './owners-desktop.ts';

const accessibility = '/usr/libexec/at-spi-bus-launcher';

/** Whether the necessary programs are installed, for `test.skipIf(!hasControlledDesktop)`. */
export const hasControlledDesktop =
  hasPracticeDesktop && existsSync(accessibility) && existsSync('/usr/bin/gtk-builder-tool');

export async function startControlledDesktop() {
  const desktop = await startPracticeDesktop();
  start(accessibility, ['--launch-immediately']);

  /**
   * Resolves once the form's window has the focus. The window closes when the test ends or the returned function is
   * called.
   */
  async function openForm(title: string, button = 'Save') {
    const file = join(makeFolder(), 'form.ui');
    writeFileSync(file, formOf(title, button));
    const close = start('gtk-builder-tool', ['preview', file]);
    const focused = async () => (await desktop.windows()).find((window) => window.focused)?.title;
    await expect.poll(focused, { timeout: 10_000 }).toBe(title);
    return close;
  }
  return { ...desktop, openForm };
}

function start(program: string, args: string[]) {
  const child = spawn(program, args, { stdio: 'ignore' });
  const close = () => void child.kill();
  onTestFinished(close);
  return close;
}

const formOf = (title: string, button: string) => `<interface>
  <object class="GtkWindow"><property name="title">${title}</property>
    <property name="default-width">500</property><property name="default-height">300</property>
    <child><object class="GtkBox"><property name="visible">1</property><property name="orientation">vertical</property>
      <child><object class="GtkLabel"><property name="visible">1</property><property name="label">_Customer</property>
        <property name="use-underline">1</property><property name="mnemonic-widget">customer</property></object></child>
      <child><object class="GtkEntry" id="customer"><property name="visible">1</property></object></child>
      <child><object class="GtkEntry"><property name="visible">1</property><property name="visibility">0</property></object></child>
      <child><object class="GtkTextView"><property name="visible">1</property><property name="expand">1</property></object></child>
      <child><object class="GtkCheckButton"><property name="visible">1</property><property name="label">${button}</property></object></child>
      <child><object class="GtkCheckButton"><property name="visible">1</property><property name="label">Renamed by the customer</property>
        <property name="label" bind-source="customer" bind-property="text"/></object></child>
    </object></child>
  </object>
</interface>`;
