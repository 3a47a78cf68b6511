// Runs among a foreign page's own scripts, before them. The dialog for printing locks the whole window, so it opens only
// just after a click or a key. What the page could replace later is taken now.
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
