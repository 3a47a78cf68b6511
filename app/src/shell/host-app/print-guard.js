// Runs before a foreign page's own scripts. Lets the page print only just after a click or a key, since the print
// dialog locks the whole window. Keeps references to functions that the page could replace later.
{
  const { apply } = Reflect;
  const { get: isActive } = Object.getOwnPropertyDescriptor(UserActivation.prototype, 'isActive');
  const isWished = isActive.bind(navigator.userActivation);
  const isPrinting = RegExp.prototype.exec.bind(/^print$/i);
  const print = globalThis.print.bind(globalThis);
  const { execCommand } = Document.prototype;

  globalThis.print = () => void (isWished() && print());
  Document.prototype.execCommand = function (command, showUi = false, value = '') {
    const name = `${command}`;
    return (!isPrinting(name) || isWished()) && apply(execCommand, this, [name, showUi, value]);
  };
}
