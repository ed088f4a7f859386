var bill = document.getElementById('bill');
var share = document.getElementById('share');

function money(amount) {
  return amount.toFixed(2);
}

bill.addEventListener('submit', (event) => {
  event.preventDefault();
  var total = parseFloat(document.getElementById('total').value.replace(',', '.'));
  var people = parseInt(document.getElementById('people').value, 10);
  var tip = parseFloat(document.getElementById('tip').value) || 0;
  if (!(total > 0) || !(people > 0)) {
    share.textContent = 'Enter a total above 0 and at least one person.';
    return;
  }
  var each = (total * (1 + tip / 100)) / people;
  share.textContent = 'Each one pays ' + money(each) + '.';
});
